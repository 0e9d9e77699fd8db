/*
 * Answers the requests below "/mobile/" in the host itself. The method and the path together
 * select a case in `dataOf`, which reads or changes the settings and returns an object. `answer`
 * turns the outcome into a status: an object gives 200, undefined 404, an `InvalidChoice` 400 and
 * another error 500. A new model choice passes through the size limit, the JSON parser and the
 * checks in `selectModel` before it is stored and announced to the windows. The token is not
 * checked here, because the phone proxy has done so before it calls `answer`.
 */
import type { IncomingMessage, ServerResponse } from 'node:http';
import type { ModelProvider, SelectedModel } from '@velmor/shared/actions/work';
import { fieldsOf } from '@velmor/shared/is-record';
import { isLegacyAutoModel, type ModelProviders } from '../../agent-config/models/model-providers.ts';
import { PLEXA_PROVIDER } from '../../agent-config/models/plexa-models.ts';
import { messageOf } from '../../core/base/error-message.ts';
import type { Logger } from '../../core/base/host-logger.ts';
import { firstText } from '../../core/base/json-texts.ts';
import type { PageAddressing } from '../../core/channel/page-addressing.ts';
import type { AppSettings } from '../../core/storage/app-settings.ts';
import type { SecureStorage } from '../../core/storage/secure-storage.ts';
import { replyJson } from './json-reply.ts';

export interface MobileRoutesNeeds {
  providers: Pick<ModelProviders, 'listModelProviders' | 'ownProviders' | 'isConfigured'>;
  secrets: Pick<SecureStorage, 'getAllApiKeys'>;
  settings: Pick<AppSettings, 'loadSelectedModel' | 'saveSelectedModel'>;
  pages: Pick<PageAddressing, 'broadcastToWindows'>;
  log: Logger;
}

const MAX_BODY_BYTES = 64 * 1024;

/** A model choice that is refused, with the error code for the phone. */
class InvalidChoice extends Error {
  constructor(
    readonly code: string,
    message: string,
  ) {
    super(message);
  }
}

/** The routes that the host itself answers: the available models, and the one that the agent uses. */
export class MobileRoutes {
  constructor(private readonly needs: MobileRoutesNeeds) {}

  async answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    // The query is cut off, so "/mobile/providers?x=1" still matches its route.
    const [path = ''] = (request.url ?? '').split('?');
    try {
      const data = await this.dataOf(`${request.method} ${path}`, request);
      // A route must return an object even when it has nothing to tell, as in `{ model: null }`,
      // because a bare null would become a 404.
      if (data) replyJson(response, 200, data);
      else replyJson(response, 404, { code: 'not_found', message: path });
    } catch (error) {
      if (error instanceof InvalidChoice) {
        replyJson(response, 400, { code: error.code, message: error.message });
        return;
      }
      this.needs.log.error('[MobileProxy] /mobile/* handler error:', error);
      replyJson(response, 500, { code: 'internal_error', message: messageOf(error) });
    }
  }

  private async dataOf(route: string, request: IncomingMessage): Promise<object | undefined> {
    const { providers } = this.needs;
    switch (route) {
      case 'GET /mobile/providers':
        return {
          providers: providers.listModelProviders().map(withoutPrivateAddress),
          configuredProviderIds: this.configuredProviderIds(),
        };
      case 'GET /mobile/selected-model':
        return { model: this.selectedModel() };
      case 'POST /mobile/selected-model':
        await this.selectModel(request);
        return { ok: true };
      default:
        return undefined;
    }
  }

  /** The providers with a stored key, and the user's own endpoints, which may need none. */
  private configuredProviderIds(): string[] {
    const { providers, secrets } = this.needs;
    // An entry with an empty key yields an empty array, which `flatMap` drops. The set below
    // removes an id that is in both lists.
    const keys = Object.entries(secrets.getAllApiKeys()).flatMap(([id, key]) => (key ? id.toLowerCase() : []));
    return [...new Set([...keys, ...providers.ownProviders().map(({ id }) => id)])];
  }

  private selectedModel(): SelectedModel | null {
    const { providers, settings } = this.needs;
    const model = settings.loadSelectedModel();
    // A stored choice is reported as null once its provider is no longer configured. The setting
    // itself stays, so the choice shows again when the provider is configured again.
    return model && providers.isConfigured(model.provider) && !isLegacyAutoModel(model) ? model : null;
  }

  /**
   * Nothing is stored until each check has passed, and the first one that fails determines the
   * error code.
   */
  private async selectModel(request: IncomingMessage): Promise<void> {
    const { providers, settings, pages, log } = this.needs;
    const fields = fieldsOf(await jsonBodyOf(request));
    const choice = { provider: firstText(fields.provider), model: firstText(fields.model) };
    if (!choice.provider || !choice.model) throw new InvalidChoice('invalid_payload', 'provider / model required');
    if (isLegacyAutoModel(choice)) throw new InvalidChoice('model_not_supported', 'plexa-cn/auto is not supported');
    if (!providers.isConfigured(choice.provider)) {
      throw new InvalidChoice('api_key_missing', `Provider "${choice.provider}" has no API key configured`);
    }
    try {
      settings.saveSelectedModel({ ...choice, displayName: firstText(fields.displayName) });
    } catch (error) {
      // An error while saving is reported as a refused choice with status 400, not as an internal
      // error.
      throw new InvalidChoice('invalid_body', messageOf(error));
    }
    // Reached only after the save has not thrown, so a refused choice causes no announcement.
    pages.broadcastToWindows('haldenProvidersChanged', { source: 'mobile' }, (error) =>
      log.warn('[MobileProxy] broadcastProvidersChanged error:', error),
    );
  }
}

/** The address of the user's own endpoint may contain a password or a key, and a phone only chooses by name. */
function withoutPrivateAddress(provider: ModelProvider): ModelProvider {
  const { id, baseUrl } = provider;
  if (id === PLEXA_PROVIDER) return provider;
  // The origin keeps the scheme, host and port, and drops the user name, password, path and query.
  // An address that cannot be parsed is left out entirely.
  return { ...provider, baseUrl: URL.canParse(baseUrl) ? new URL(baseUrl).origin : '' };
}

/**
 * Beyond the limit the chunks are counted but not kept, so memory use stays bounded: 65,536 bytes
 * are accepted, and one more is refused. A failed read, an oversized body and broken JSON all end
 * as "invalid_body".
 */
async function jsonBodyOf(request: IncomingMessage): Promise<unknown> {
  const chunks: Buffer[] = [];
  let size = 0;
  try {
    for await (const chunk of request) {
      size += chunk.length;
      // Read the rest too: a phone whose connection is closed while it sends never gets the answer.
      if (size <= MAX_BODY_BYTES) chunks.push(chunk);
    }
    if (size > MAX_BODY_BYTES) throw new Error('The body is too large');
    // An empty body counts as an empty object, so the caller complains about the missing fields
    // and not about the JSON.
    return JSON.parse(Buffer.concat(chunks).toString() || '{}');
  } catch (error) {
    throw new InvalidChoice('invalid_body', messageOf(error));
  }
}
