import { jsonOf } from '../../core/base/json-texts.ts';
import { requestFailure } from '../project/request-failure.ts';

interface HostingRequest {
  headers: Record<string, string>;
  /** Sent as JSON with POST. Without a body the request is a GET. */
  body?: object;
  /** Never appears in an error: a service may repeat it in its answer. */
  token: string;
}

interface HostingAnswer {
  ok: boolean;
  status: number;
  /** Undefined when the answer is no JSON. */
  data: unknown;
  /** How the answer begins, for an error text. */
  excerpt: string;
}

const LIMIT_MS = 30_000;
const EXCERPT_CHARACTERS = 500;

/** Asks the API of a code-hosting service. */
export async function askHosting(url: URL, { headers, body, token }: HostingRequest): Promise<HostingAnswer> {
  try {
    const response = await fetch(url, {
      method: body ? 'POST' : 'GET',
      headers: { ...headers, ...(body && { 'Content-Type': 'application/json' }) },
      body: body && JSON.stringify(body),
      signal: AbortSignal.timeout(LIMIT_MS),
    });
    const text = await response.text();
    const excerpt = text.replaceAll(token, '***').slice(0, EXCERPT_CHARACTERS);
    return { ok: response.ok, status: response.status, data: jsonOf(text), excerpt };
  } catch (error) {
    throw new Error(requestFailure(error, `代码托管服务 ${url.host}`, LIMIT_MS));
  }
}
