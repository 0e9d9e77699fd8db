import { jsonOf } from '../../core/base/json-texts.ts';
import { requestFailure } from '../project/request-failure.ts';

interface HostingRequest {
  headers: Record<string, string>;
  /** Sent as JSON with POST. Without a body the request is a GET. */
  body?: object;
  /** Masked in error texts, because a service may repeat it in its answer. */
  token: string;
}

interface HostingAnswer {
  ok: boolean;
  status: number;
  /** Undefined when the answer is no JSON. */
  data: unknown;
  /** The beginning of the answer, for an error text. */
  excerpt: string;
}

const LIMIT_MS = 30_000;
const MAX_REDIRECTS = 5;
const EXCERPT_CHARACTERS = 500;

/** Asks the API of a code-hosting service. */
export async function askHosting(url: URL, { headers, body, token }: HostingRequest): Promise<HostingAnswer> {
  const request: RequestInit = {
    method: body ? 'POST' : 'GET',
    headers: { ...headers, ...(body && { 'Content-Type': 'application/json' }) },
    body: body && JSON.stringify(body),
    signal: AbortSignal.timeout(LIMIT_MS),
    // `fetch` would follow a redirect to any host and send it headers such as "PRIVATE-TOKEN".
    redirect: 'manual',
  };
  let response: Response;
  let text: string;
  try {
    response = await fetchFromService(url, request);
    text = await response.text();
  } catch (error) {
    throw new Error(requestFailure(error, `代码托管服务 ${url.host}`, LIMIT_MS));
  }
  const target = redirectOf(response);
  if (target) throw new Error(`代码托管服务 ${url.host} 已转到 ${target.origin}，请更新 origin 或 API 地址`);
  const excerpt = text.replaceAll(token, '***').slice(0, EXCERPT_CHARACTERS);
  return { ok: response.ok, status: response.status, data: jsonOf(text), excerpt };
}

/** Follows redirects, such as that of a moved project, on the service's own host only. */
async function fetchFromService(url: URL, request: RequestInit): Promise<Response> {
  let response = await fetch(url, request);
  for (let count = 0; count < MAX_REDIRECTS; count++) {
    const target = redirectOf(response);
    if (!target || !isSameService(target, url)) break;
    await response.body?.cancel();
    response = await fetch(target, request);
  }
  return response;
}

function redirectOf({ status, headers, url }: Response): URL | null {
  const location = headers.get('location');
  return location !== null && status >= 300 && status < 400 ? new URL(location, url) : null;
}

/**
 * Whether a redirect stays with the service. One from https to http does not count: the token would travel unencrypted.
 */
function isSameService(target: URL, url: URL): boolean {
  return target.hostname === url.hostname && (target.protocol === 'https:' || target.protocol === url.protocol);
}
