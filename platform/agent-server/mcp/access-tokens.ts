import {
  discoverAuthorizationServerMetadata,
  discoverOAuthProtectedResourceMetadata,
  refreshAuthorization,
} from '@modelcontextprotocol/sdk/client/auth.js';
import { InvalidClientError, InvalidGrantError } from '@modelcontextprotocol/sdk/server/auth/errors.js';
import * as z from 'zod';
import { type CredentialStore, mcpIntegrationId } from '../credentials/credential-store.ts';
import type { ServerLog } from '../log/server-log.ts';

const REFRESH_TIMEOUT_MS = 15_000;
const LOOPBACK_HOSTS = new Set(['127.0.0.1', 'localhost', '[::1]']);

/** The tokens that the host passes on after a sign-in. Unknown fields are kept, because the host reads them too. */
const credentialSchema = z.looseObject({
  type: z.literal('oauth'),
  access: z.string(),
  refresh: z.string().default(''),
  /** 0 for a token that does not expire. */
  expires: z.number().default(0),
  /** Set while the server turns the sign-in away, so that the host can offer a new one. */
  refused: z.boolean().optional(),
  metadata: z.looseObject({
    serverUrl: z.string(),
    issuer: z.string().optional(),
    client: z.looseObject({ client_id: z.string() }).optional(),
  }),
});

type Credential = z.output<typeof credentialSchema>;

/** The OAuth tokens of remote MCP servers. They are read at every attempt, because new ones are not announced. */
export class AccessTokens {
  /** A refresh token may be good for one use only, so the folders that want it at once share that use. */
  private readonly refreshing = new Map<string, Promise<string | undefined>>();
  /** Tokens in place of a refused one that no server has accepted yet. */
  private readonly unproven = new Set<string>();
  /** Refresh tokens that the provider no longer accepts. */
  private readonly ended = new Set<string>();

  constructor(
    private readonly credentials: CredentialStore,
    private readonly log: ServerLog,
  ) {}

  /** Nothing when there is no usable token, or when it would cross the network in clear. */
  async tokenFor(name: string, url: string): Promise<string | undefined> {
    const { id, credential } = this.find(name, url) ?? {};
    if (!id || !credential) return undefined;
    return hasExpired(credential) ? this.refreshed(name, id, credential) : credential.access;
  }

  /** The id of the user's present sign-in. It stays the same when the tokens are refreshed. */
  signInFor(name: string, url: string): string | undefined {
    try {
      return this.find(name, url)?.id;
    } catch {
      // The database is busy, or the address is invalid. Neither must stop the folder's other servers.
      return undefined;
    }
  }

  /**
   * The token to use after the server has refused one that had not expired: some providers end them early. Nothing when
   * the refused one was such a replacement itself and has never served, because then the refusal has another reason.
   */
  async replacementFor(name: string, url: string, refused: string): Promise<string | undefined> {
    const { id, credential } = this.find(name, url) ?? {};
    if (!id || !credential) return undefined;
    // Another folder may have replaced it, or the user has signed in again.
    if (credential.access !== refused) return this.tokenFor(name, url);
    if (this.unproven.has(refused)) return undefined;
    const token = await this.refreshed(name, id, credential);
    if (token) this.unproven.add(token);
    return token;
  }

  /** For a token with which a server has done what it refused before. */
  prove(token: string): void {
    this.unproven.delete(token);
  }

  /** Notes for the host whether the server lets the sign-in in, unless there has been another one meanwhile. */
  noteOutcome(name: string, url: string, token: string | undefined, refused: boolean): void {
    try {
      const { id, credential } = this.find(name, url) ?? {};
      if (!id || !credential || (credential.refused ?? false) === refused) return;
      if (credential.access === token || (!token && hasExpired(credential))) {
        this.credentials.update(id, { ...credential, refused });
      }
    } catch {
      // A busy database or a full disk must not end a connection that works.
      this.log.warn('mcp', `Could not note the state of the sign-in of ${name}`);
    }
  }

  private find(name: string, url: string): { id: string; credential: Credential } | undefined {
    if (!isPrivateLine(url)) return undefined;
    const row = this.credentials.active(mcpIntegrationId(name, url));
    const credential = credentialSchema.safeParse(row?.value).data;
    return row && credential?.metadata.serverUrl === url ? { id: row.id, credential } : undefined;
  }

  private refreshed(name: string, id: string, credential: Credential): Promise<string | undefined> {
    const refreshed =
      this.refreshing.get(id) ??
      this.refresh(id, credential)
        .catch((error) => {
          if (error instanceof InvalidGrantError || error instanceof InvalidClientError) {
            this.ended.add(credential.refresh);
          }
          // The message of the refusal is left out, because it may quote the token.
          this.log.warn('mcp', `The token of ${name} is no longer valid and could not be refreshed`);
          return undefined;
        })
        .finally(() => this.refreshing.delete(id));
    this.refreshing.set(id, refreshed);
    return refreshed;
  }

  private async refresh(id: string, credential: Credential): Promise<string | undefined> {
    const { serverUrl, issuer, client } = credential.metadata;
    if (!credential.refresh || this.ended.has(credential.refresh) || !issuer || !client) return undefined;
    const signal = AbortSignal.timeout(REFRESH_TIMEOUT_MS);
    const fetchFn = (url: string | URL, init?: RequestInit) => fetch(url, { ...init, signal, redirect: 'manual' });
    // Older servers do not describe themselves, and then the first request named no resource either.
    const described = await discoverOAuthProtectedResourceMetadata(serverUrl, {}, fetchFn).catch(() => undefined);
    const tokens = await refreshAuthorization(issuer, {
      metadata: await discoverAuthorizationServerMetadata(issuer, { fetchFn }),
      clientInformation: client,
      refreshToken: credential.refresh,
      resource: described && new URL(described.resource),
      fetchFn,
    });
    this.credentials.update(id, {
      ...credential,
      access: tokens.access_token,
      refresh: tokens.refresh_token,
      expires: tokens.expires_in === undefined ? 0 : Math.floor(Date.now() + tokens.expires_in * 1000),
    });
    return tokens.access_token;
  }
}

function hasExpired({ expires }: Credential): boolean {
  return expires !== 0 && expires <= Date.now();
}

function isPrivateLine(url: string): boolean {
  const { protocol, hostname } = new URL(url);
  return protocol === 'https:' || LOOPBACK_HOSTS.has(hostname);
}
