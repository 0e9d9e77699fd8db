/*
 * Plays both the protected MCP server and its authorisation server on one loopback port. A request
 * to `/mcp` without the token gets a 401 that points to `/resource`, which in turn names this
 * origin as the authorisation server. Registration, consent and token exchange follow from there.
 * `callbackFor` stands in for the user's click and remembers the PKCE challenge, which `/tokens`
 * later checks. Tests change the public fields to provoke other answers, and read the recorded
 * requests.
 */
import { createHash, randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { json, text } from 'node:stream/consumers';
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js';
import { StreamableHTTPServerTransport } from '@modelcontextprotocol/sdk/server/streamableHttp.js';
import { onTestFinished } from 'vitest';

/** A remote MCP server with the tool "agenda" behind its own OAuth: metadata, registration, a consent page and PKCE. */
export class OAuthMcpServer {
  readonly accessToken = `access-${randomBytes(12).toString('hex')}`;
  readonly code = `code-${randomBytes(12).toString('hex')}`;
  /** Laid over the token answer. */
  tokenFields: object = { refresh_token: 'refresh-1', expires_in: 3600 };
  /** Refuses the code, with a message that repeats the whole request. */
  refusesCode = false;
  /** Answers as the one provider does: metadata without `resource`, and none at the address that it names. */
  incompleteMetadata = false;
  readonly registrations: unknown[] = [];
  readonly tokenRequests: Record<string, string>[] = [];
  /**
   * Belongs to the latest call of `callbackFor`, so only the verifier of that authorisation is
   * accepted.
   */
  private challenge = '';
  private readonly server = createServer((request, response) => void this.answer(request, response));

  /** The server ends with the test. */
  static async start(): Promise<OAuthMcpServer> {
    const remote = new OAuthMcpServer();
    await once(remote.server.listen(0, '127.0.0.1'), 'listening');
    onTestFinished(() => remote.server.close().closeAllConnections());
    return remote;
  }

  /**
   * Usable only once the server listens, because the port is chosen by the system. `start` takes
   * care of that.
   */
  get origin(): string {
    return `http://127.0.0.1:${(this.server.address() as AddressInfo).port}`;
  }

  get url(): string {
    return `${this.origin}/mcp`;
  }

  /** The address to which the consent page redirects the browser. */
  callbackFor(authorizationUrl: string, outcome: Record<string, string> = { code: this.code }): string {
    const query = new URL(authorizationUrl).searchParams;
    this.challenge = query.get('code_challenge') ?? '';
    // `outcome` comes last and may replace `state` or `iss`. It also replaces the default as a
    // whole: with `{ error: 'access_denied' }` the redirect carries no code.
    const answer = new URLSearchParams({ state: query.get('state') ?? '', iss: this.origin, ...outcome });
    return `${query.get('redirect_uri')}?${answer}`;
  }

  private async answer(request: IncomingMessage, response: ServerResponse): Promise<unknown> {
    const { origin } = this;
    const url = new URL(request.url ?? '', origin);
    const send = (body: object, status = 200) =>
      response.writeHead(status, { 'Content-Type': 'application/json' }).end(JSON.stringify(body));
    switch (url.pathname) {
      case '/mcp':
        return this.serveMcp(request, response);
      case '/resource':
        if (!this.incompleteMetadata) return send({ resource: this.url, authorization_servers: [origin] });
        // The 401 names the address with a `resource` query, which gets 404 here. Only the bare
        // address gives the incomplete document, so a client needs the second request that
        // `withRepairedMetadata` makes.
        return url.search ? send({}, 404) : send({ authorization_servers: [origin] });
      case '/.well-known/oauth-authorization-server':
        return send({
          issuer: origin,
          authorization_endpoint: `${origin}/consent`,
          token_endpoint: `${origin}/tokens`,
          registration_endpoint: `${origin}/clients`,
          response_types_supported: ['code'],
          code_challenge_methods_supported: ['S256'],
        });
      case '/clients': {
        const metadata = await json(request);
        this.registrations.push(metadata);
        // Echoes the client's metadata and adds the id, as a registration answer does.
        return send({ ...(metadata as object), client_id: 'client-1' }, 201);
      }
      case '/consent':
        // Building the links calls `callbackFor`, so merely loading this page already records the
        // challenge.
        return response.writeHead(200, { 'Content-Type': 'text/html' }).end(`
          <a href="${this.callbackFor(url.href)}">Allow</a>
          <a href="${this.callbackFor(url.href, { error: 'access_denied' })}">Deny</a>`);
      case '/tokens': {
        const form = new URLSearchParams(await text(request));
        this.tokenRequests.push(Object.fromEntries(form));
        // PKCE with S256: the base64url form of the verifier's SHA-256 hash must equal the
        // challenge from the authorisation request.
        const proof = createHash('sha256').update(form.get('code_verifier') ?? '');
        if (this.refusesCode || form.get('code') !== this.code || proof.digest('base64url') !== this.challenge) {
          // The description repeats the code and the verifier, which lets a test check that
          // `withoutSecrets` removes them from the error.
          return send({ error: 'invalid_grant', error_description: `Refused: ${form}` }, 400);
        }
        // `tokenFields` comes last and can override the token itself. An empty object leaves out
        // the refresh token and the lifetime.
        return send({ access_token: this.accessToken, token_type: 'Bearer', ...this.tokenFields });
      }
      default:
        return send({}, 404);
    }
  }

  private async serveMcp(request: IncomingMessage, response: ServerResponse): Promise<unknown> {
    if (request.headers.authorization !== `Bearer ${this.accessToken}`) {
      // The server's URL is nested in a query, so it has to be encoded.
      const metadata = `${this.origin}/resource?resource=${encodeURIComponent(this.url)}`;
      return response
        .writeHead(401, { 'WWW-Authenticate': `Bearer resource_metadata="${metadata}", scope="agenda"` })
        .end();
    }
    // Tells a client that no separate event stream is offered by GET.
    if (request.method !== 'POST') return response.writeHead(405).end();
    // Without a session id generator the transport is stateless, so each request gets its own
    // server and transport, and nothing carries over between requests.
    const server = new McpServer({ name: 'calendar', version: '1' });
    server.registerTool('agenda', {}, () => ({ content: [{ type: 'text', text: 'Review at ten' }] }));
    const transport = new StreamableHTTPServerTransport({ sessionIdGenerator: undefined });
    await server.connect(transport);
    return transport.handleRequest(request, response);
  }
}
