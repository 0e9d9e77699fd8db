import type { IncomingHttpHeaders } from 'node:http';
import type { Arrival } from '../http/listener.ts';
import { parsedJson } from '../http/request-content.ts';
import { RecentItems } from './recent-items.ts';

/** Longer bodies, such as uploads, are not kept. */
const LONGEST_BODY_BYTES = 2 * 1024 * 1024;
const SECRET_NAME = /authorization|cookie|token|password|secret|api-?key|^code$/i;

interface Received {
  time: number;
  method: string;
  url: string;
  headers: IncomingHttpHeaders;
  body: Buffer | undefined;
}

/** The last requests. They are kept as they came, which costs next to nothing, and taken apart when a test asks. */
export class RequestLog {
  private readonly received = new RecentItems<Received>();

  add({ request: { method, url }, incoming: { headers }, body }: Arrival): void {
    const kept = body.length <= LONGEST_BODY_BYTES ? body : undefined;
    this.received.add({ time: Date.now(), method, url, headers, body: kept }, kept?.length ?? 0);
  }

  /** The fields without their secrets. A body that is no JSON is left out, because its secrets cannot be found. */
  all(): object[] {
    return this.received.all().map(({ time, method, url, headers, body }) => {
      const { pathname, searchParams } = new URL(url);
      return {
        time: new Date(time).toISOString(),
        method,
        path: pathname,
        query: withoutSecrets(Object.fromEntries(searchParams)),
        headers: withoutSecrets(headers),
        body: withoutSecrets(parsedJson(body?.toString() ?? '')),
      };
    });
  }

  clear(): void {
    this.received.clear();
  }
}

function withoutSecrets(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(withoutSecrets);
  if (typeof value !== 'object' || value === null) return value;
  return Object.fromEntries(
    Object.entries(value).map(([name, field]) => [
      name,
      typeof field === 'string' && SECRET_NAME.test(name) ? '***' : withoutSecrets(field),
    ]),
  );
}
