import type { LocalRequest, LocalResponse } from '@velmor/desktop-shell';
import { fieldsOf } from '@velmor/shared/is-record';

export type LocalHandler = (request: LocalRequest) => Promise<LocalResponse>;

/** An endpoint's answer: a record, which gets the status 200, or a reply with its own status. */
export class LocalReply {
  constructor(
    readonly status: number,
    readonly data: unknown,
  ) {}
}

/** Endpoints of one host, by method and path: `'GET /bootstrap'`. */
export type LocalRoutes = Record<`${'GET' | 'POST'} /${string}`, (request: LocalRequest) => unknown>;

/** Answers the pages' requests to `app://`. Each subject has its own host name. */
export class LocalAppInterface {
  private readonly hosts = new Map<string, LocalHandler>();

  addHost(name: string, handler: LocalHandler): void {
    this.hosts.set(name, handler);
  }

  handle(request: LocalRequest): Promise<LocalResponse> {
    const handler = this.hosts.get(request.host);
    return handler ? handler(request) : Promise.resolve(notFound());
  }
}

/** Creates a host that answers with JSON, also for failures. */
export function jsonHost(routes: LocalRoutes): LocalHandler {
  const endpoints = new Map(Object.entries(routes));
  return async (request) => {
    const endpoint = endpoints.get(`${request.method} ${request.path}`);
    if (!endpoint) return json(404, { error: 'Not found' });
    try {
      const answer = await endpoint(request);
      return answer instanceof LocalReply ? json(answer.status, answer.data) : json(200, answer);
    } catch (error) {
      return json(500, { error: String(error) });
    }
  };
}

/** The fields of a request's body. One that is no JSON fails the request. */
export function bodyOf(request: LocalRequest): Record<string, unknown> {
  return fieldsOf(JSON.parse(request.body));
}

export function badRequest(error: string, details?: object): LocalReply {
  return new LocalReply(400, { error, ...details });
}

export function json(status: number, data: unknown): LocalResponse {
  return {
    status,
    headers: { 'Content-Type': 'application/json', 'Access-Control-Allow-Origin': '*' },
    body: JSON.stringify(data),
  };
}

export function notFound(): LocalResponse {
  return { status: 404, headers: {}, body: 'Not Found' };
}
