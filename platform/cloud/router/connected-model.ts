import { z } from 'zod';
import type { ChatRequest } from './chat-completion.ts';
import type { CatalogueModel } from './model-catalogue.ts';

const LIST_LIMIT_MS = 5000;
const LIST_LIFETIME_MS = 60_000;

export interface ModelServerSettings {
  /** Up to and with "/v1". */
  url: string;
  key?: string;
  /** The model that answers when the asked one is not there; the server's first one when not set. */
  model?: string;
}

/** Servers on one's own machine rarely say more than the id. A picture that they cannot read gets their own answer. */
const ServedModel = z.object({
  id: z.string(),
  name: z.string().optional().catch(undefined),
  context_length: z.number().catch(131_072),
  input_modalities: z.array(z.string()).catch(['text', 'image']),
  output_modalities: z.array(z.string()).catch(['text']),
  is_stream: z.boolean().catch(true),
});
type ServedModel = z.infer<typeof ServedModel>;
const ServedList = z.object({ data: z.array(ServedModel) });

/** A real model server of the chat-completions format that answers in place of the built-in model. */
export class ConnectedModel {
  private listed: { at: number; models: ServedModel[] } | undefined;
  /** When a server that answers completions last failed to give its list. */
  private listFailedAt = Number.NEGATIVE_INFINITY;

  constructor(private readonly settings: ModelServerSettings) {}

  /** Rejects when the server gives no list. */
  async catalogue(): Promise<CatalogueModel[]> {
    const served = await this.models();
    const standard = this.standardModel(served);
    return served.map((model) => ({
      ...model,
      id: catalogueId(model),
      name: model.name ?? model.id,
      is_recommended: model.id === standard,
    }));
  }

  /** The server's answer as it comes, its errors included. Rejects when the server cannot be reached. */
  async complete(request: ChatRequest, signal: AbortSignal): Promise<Response> {
    // A server without a list may still answer. Asking again would delay each completion by up to the list's timeout.
    const skipList = Date.now() - this.listFailedAt < LIST_LIFETIME_MS;
    const listed = skipList ? undefined : await this.models().catch(() => undefined);
    const served = listed ?? this.listed?.models ?? [];
    const asked = served.find((model) => catalogueId(model) === request.model);
    const answer = await fetch(`${this.settings.url}/chat/completions`, {
      method: 'POST',
      headers: { ...this.credentials(), 'Content-Type': 'application/json' },
      body: JSON.stringify({ ...request, model: asked?.id ?? this.standardModel(served) ?? request.model }),
      signal,
    });
    if (!skipList && !listed) this.listFailedAt = Date.now();
    const type = answer.headers.get('Content-Type') ?? 'application/json';
    return new Response(answer.body, { status: answer.status, headers: { 'Content-Type': type } });
  }

  private standardModel(served: ServedModel[]): string | undefined {
    return this.settings.model ?? served[0]?.id;
  }

  private async models(): Promise<ServedModel[]> {
    if (this.listed && Date.now() - this.listed.at < LIST_LIFETIME_MS) return this.listed.models;
    const signal = AbortSignal.timeout(LIST_LIMIT_MS);
    const answer = await fetch(`${this.settings.url}/models`, { headers: this.credentials(), signal });
    this.listed = { at: Date.now(), models: ServedList.parse(await answer.json()).data };
    return this.listed.models;
  }

  private credentials(): Record<string, string> {
    return this.settings.key ? { Authorization: `Bearer ${this.settings.key}` } : {};
  }
}

/** The catalogue's ids name a maker. */
function catalogueId({ id }: ServedModel): string {
  return id.includes('/') ? id : `local/${id}`;
}
