// One authorisation-code flow with PKCE. Import this file only when it is needed, because it loads the MCP library.
import {
  auth,
  extractWWWAuthenticateParams,
  type OAuthClientProvider,
  type OAuthDiscoveryState,
} from '@modelcontextprotocol/sdk/client/auth.js';
import type { OAuthClientInformationMixed, OAuthTokens } from '@modelcontextprotocol/sdk/shared/auth.js';
import { fieldsOf } from '@velmor/shared/is-record';
import { messageOf } from '../../../core/base/error-message.ts';
import { firstText } from '../../../core/base/json-texts.ts';
import { mcpIntegrationId } from '../mcp-oauth-store.ts';
import { untilAborted } from '../until-aborted.ts';
import { OAuthCallbackServer } from './mcp-oauth-callback.ts';
import type { McpOAuthCredential } from './mcp-token-handover.ts';
import { checkOAuthUrl, type Fetch, isDowngrade, type MetadataRepair, oauthFetch } from './oauth-fetch.ts';

/**
 * `signal` ends the network requests and also the wait for the browser. `store` decides the
 * outcome as well: when it rejects, the user sees the failed page.
 */
interface OAuthFlow {
  name: string;
  serverUrl: string;
  /** The entry's `oauth` member. */
  oauth: unknown;
  signal: AbortSignal;
  metadataRepair?: MetadataRepair;
  openBrowser(url: string): Promise<void>;
  store(credential: McpOAuthCredential): Promise<void>;
}

type OAuthSettings = ReturnType<typeof settingsOf>;

/** What the library hands back between its two runs. None of it outlives the flow. */
interface FlowMemory {
  client?: OAuthClientInformationMixed;
  discovery?: OAuthDiscoveryState;
  verifier?: string;
  /**
   * Set by the first run of `auth` through `redirectToAuthorization`, whereas `tokens` is filled
   * only by the second run.
   */
  authorizationUrl?: URL;
  tokens?: OAuthTokens;
}

const INITIALIZE = {
  jsonrpc: '2.0',
  id: 1,
  method: 'initialize',
  params: { protocolVersion: '2025-06-18', capabilities: {}, clientInfo: { name: 'Velmor', version: '1.0.0' } },
};

/**
 * Runs the library's `auth` twice around the visit to the browser. The first run finds the
 * authorisation server, obtains a client if none is configured, and leaves the verifier and the
 * consent address in `memory`. The second run exchanges the code for tokens. A refusal by the user
 * is a normal result, while every other failure rejects.
 */
export async function runOAuthFlow(flow: OAuthFlow): Promise<'authorized' | 'denied'> {
  const { serverUrl, signal } = flow;
  checkOAuthUrl(serverUrl);
  const settings = settingsOf(flow.oauth);
  const memory: FlowMemory = { client: registeredClientOf(settings) };
  const server = new OAuthCallbackServer(settings);
  try {
    // The server must listen before the provider exists. With port 0 the real port is known only
    // after binding, and the redirect URL is part of the client metadata.
    const provider = providerOf(memory, settings, await server.listen(), server.state);
    const fetchFn = oauthFetch(serverUrl, signal, flow.metadataRepair);
    const { scope, resourceMetadataUrl } = await readChallenge(serverUrl, fetchFn);
    // A configured scope wins over the one from the server's challenge.
    const options = { serverUrl, scope: settings.scope ?? scope, resourceMetadataUrl, fetchFn };
    await auth(provider, options);

    // This must come before the browser opens, because the callback server answers 404 as long as
    // nobody waits for a callback.
    const awaited = server.nextCallback();
    // A failed opening ends the race below with its error. A successful one only leads back to
    // waiting for the callback.
    const opened = flow.openBrowser(authorizationAddress(memory, serverUrl));
    // Some systems report the opening only when the browser has ended.
    const { query, answer } = await untilAborted(Promise.race([awaited, opened.then(() => awaited)]), signal);
    // Only this error counts as the user's decision. A callback with another error and no code
    // fails in `codeOf` and gets the failed page.
    if (query.get('error') === 'access_denied') {
      await answer('denied');
      return 'denied';
    }
    // The browser's request is still open here, so the page it gets can tell the result of the
    // exchange and the storing, not just of the consent.
    try {
      const outcome = await auth(provider, { ...options, authorizationCode: codeOf(query, memory) });
      if (outcome !== 'AUTHORIZED' || !memory.tokens) throw new Error('MCP token exchange failed');
      await flow.store(credentialOf(flow, memory.tokens, memory.client));
    } catch (error) {
      await answer('failed');
      throw withoutSecrets(error, [query.get('code'), memory.verifier, memory.client?.client_secret]);
    }
    await answer('authorized');
    return 'authorized';
  } finally {
    // Closing also cuts open connections, which is why each page above is awaited first.
    server.close();
  }
}

function settingsOf(oauth: unknown) {
  const { redirectUri, callbackPort, clientId, clientSecret, scope } = fieldsOf(oauth);
  // An empty text becomes undefined, because `settings.scope ?? scope` would otherwise keep it and
  // ignore the server's scope.
  const text = (value: unknown) => firstText(value) || undefined;
  return {
    redirectUri: text(redirectUri),
    callbackPort: typeof callbackPort === 'number' ? callbackPort : undefined,
    clientId: text(clientId),
    clientSecret: text(clientSecret),
    scope: text(scope),
  };
}

/** Without an id the client registers itself. Unless the method is named, the library sends a secret in a header. */
function registeredClientOf({ clientId, clientSecret }: OAuthSettings) {
  if (!clientId) return undefined;
  // Spreading an undefined secret adds nothing, so an id alone gives just `client_id`.
  const secret = clientSecret && { client_secret: clientSecret, token_endpoint_auth_method: 'client_secret_post' };
  return { client_id: clientId, ...secret };
}

/**
 * Both runs of `auth` must share this provider, because the second reads the client, discovery and
 * verifier that the first one saved.
 */
function providerOf(
  memory: FlowMemory,
  settings: OAuthSettings,
  redirectUrl: string,
  state: string,
): OAuthClientProvider {
  // Overwrites only the given member, so saving the tokens leaves the verifier and the client in
  // place.
  const keep = (values: FlowMemory) => void Object.assign(memory, values);
  return {
    redirectUrl,
    clientMetadata: {
      client_name: 'Velmor',
      redirect_uris: [redirectUrl],
      grant_types: ['authorization_code', 'refresh_token'],
      response_types: ['code'],
      token_endpoint_auth_method: settings.clientSecret ? 'client_secret_post' : 'none',
    },
    // The callback server compares the redirect with this same value, and answers any other state
    // with an error page.
    state: () => state,
    clientInformation: () => memory.client,
    saveClientInformation: (client) => keep({ client }),
    discoveryState: () => memory.discovery,
    saveDiscoveryState: (discovery) => keep({ discovery }),
    codeVerifier: () => memory.verifier ?? '',
    saveCodeVerifier: (verifier) => keep({ verifier }),
    // Only records the address. `runOAuthFlow` opens it later, once it has checked the address and
    // waits for the callback.
    redirectToAuthorization: (authorizationUrl) => keep({ authorizationUrl }),
    // Undefined during the first run, so the library has nothing to refresh and asks for a new
    // authorisation.
    tokens: () => memory.tokens,
    saveTokens: (tokens) => keep({ tokens }),
  };
}

/** A server names its metadata and its scope when it turns a request away. */
async function readChallenge(serverUrl: string, fetchFn: Fetch) {
  // Sent without a token, so that a protected server answers with its `WWW-Authenticate` header.
  const response = await fetchFn(serverUrl, {
    method: 'POST',
    headers: { Accept: 'application/json, text/event-stream', 'Content-Type': 'application/json' },
    body: JSON.stringify(INITIALIZE),
  });
  // Only the headers matter. Cancelling the unread body frees the connection.
  await response.body?.cancel();
  return extractWWWAuthenticateParams(response);
}

function authorizationAddress({ authorizationUrl }: FlowMemory, serverUrl: string): string {
  if (!authorizationUrl) throw new Error('MCP authorization URL unavailable');
  // The browser loads this address, not `fetchFn`, so the checks in `oauthFetch` do not cover it.
  // An HTTPS server that names a plain HTTP consent page is refused here.
  if (isDowngrade(serverUrl, checkOAuthUrl(authorizationUrl))) throw new Error('Insecure authorization URL');
  return authorizationUrl.href;
}

/** With `iss` (RFC 9207), a callback from another authorisation server can be detected. */
function codeOf(query: URLSearchParams, { discovery }: FlowMemory): string {
  const issuer = discovery?.authorizationServerMetadata?.issuer ?? discovery?.authorizationServerUrl;
  const code = query.get('code');
  // A callback without `iss` passes, but one that carries it must match the issuer exactly.
  if (!code || (query.has('iss') && query.get('iss') !== issuer)) throw new Error('Invalid OAuth callback');
  return code;
}

/**
 * Turns the lifetime into a point in time in milliseconds: `expires_in` 3600 becomes the current
 * time plus 3,600,000. Without a lifetime `expires` is 0.
 */
function credentialOf({ name, serverUrl }: OAuthFlow, tokens: OAuthTokens, client?: object): McpOAuthCredential {
  const integrationID = mcpIntegrationId(name, serverUrl);
  return {
    integrationID,
    label: name,
    activate: true,
    value: {
      type: 'oauth',
      methodID: integrationID,
      access: tokens.access_token,
      refresh: tokens.refresh_token ?? '',
      expires: tokens.expires_in === undefined ? 0 : Math.floor(Date.now() + tokens.expires_in * 1000),
      metadata: { serverUrl, tokenType: tokens.token_type, scope: tokens.scope, issuer: tokens.issuer, client },
    },
  };
}

/** The failure is logged, and a token endpoint's refusal may repeat what it was sent. */
function withoutSecrets(error: unknown, secrets: (string | null | undefined)[]): Error {
  // Empty secrets are skipped, because replacing an empty text would put the marker between all
  // characters. The new error carries only the cleaned message, not the original error as its
  // cause.
  let message = messageOf(error);
  for (const secret of secrets) if (secret) message = message.replaceAll(secret, '[redacted]');
  return new Error(message);
}
