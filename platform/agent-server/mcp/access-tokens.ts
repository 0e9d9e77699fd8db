import {
  discoverAuthorizationServerMetadata,
  discoverOAuthProtectedResourceMetadata,
  refreshAuthorization,
} from '@modelcontextprotocol/sdk/client/auth.js';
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

  constructor(
    private readonly credentials: CredentialStore,
    private readonly log: ServerLog,
  ) {}

  /** Nothing when there is no usable token, or when it would cross the network in clear. */
  async tokenFor(name: string, url: string): Promise<string | undefined> {
    if (!isPrivateLine(url)) return undefined;
    const row = this.credentials.active(mcpIntegrationId(name, url));
    const credential = credentialSchema.safeParse(row?.value).data;
    if (!row || credential?.metadata.serverUrl !== url) return undefined;
    if (credential.expires === 0 || credential.expires > Date.now()) return credential.access;

    const refreshed =
      this.refreshing.get(row.id) ??
      this.refresh(row.id, credential)
        // The message of the refusal is left out, because it may quote the token.
        .catch(() => void this.log.warn('mcp', `The token of ${name} has expired and could not be refreshed`))
        .finally(() => this.refreshing.delete(row.id));
    this.refreshing.set(row.id, refreshed);
    return refreshed;
  }

  private async refresh(id: string, credential: Credential): Promise<string | undefined> {
    const { serverUrl, issuer, client } = credential.metadata;
    if (!credential.refresh || !issuer || !client) return undefined;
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

function isPrivateLine(url: string): boolean {
  const { protocol, hostname } = new URL(url);
  return protocol === 'https:' || LOOPBACK_HOSTS.has(hostname);
}
