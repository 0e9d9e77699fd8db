/*
 * Fetches a web address for the model and turns the answer into text, an image or an error. `run`
 * follows redirects itself: it asks for permission, downloads, and repeats this with the next
 * address until an answer redirects no further. That answer goes to `resultOf`, which chooses how
 * to present the body. Every failure is thrown as an error whose message says what went wrong.
 */
import { decodeAs } from '@velmor/shared/text-encoding';
import * as z from 'zod';
import { cutEnd } from '../cut-text.ts';
import { permit } from '../permissions/permits.ts';
import type { RunScope } from '../run-scope.ts';
import { imageOf, seesImages } from './files/file-content.ts';
import { textOfHtml } from './html-text.ts';
import { defineTool, type ToolResult } from './tool.ts';

const TIMEOUT_MS = 30_000;
const MAX_BODY_BYTES = 5 * 1024 * 1024;
const MAX_REDIRECTS = 5;
const MAX_COMPLAINT_CHARACTERS = 1000;
/** A page names its encoding within this many bytes or not at all. */
const HEAD_BYTES = 1024;

export const webFetchTool = defineTool({
  name: 'webfetch',
  permission: 'webfetch',
  concurrent: true,
  description:
    'Fetches an http or https address and returns its text. A web page comes without markup; its scripts do not run.',
  input: z.object({ url: z.string() }),
  async run({ url: given }, scope, call) {
    call.showTitle(given);
    let url = webAddress(given);
    // Allows six requests: the first one and five redirects.
    for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects += 1) {
      // Check every address, because an allowed page could redirect to one inside the user's network.
      await permit(scope, 'webfetch', url, { url });
      const { response, body } = await download(url, scope.signal);
      // False for a status outside 3xx and null for a redirect without a target. Either way this
      // answer is the final one.
      const location = response.status >= 300 && response.status < 400 && response.headers.get('location');
      if (!location) return resultOf(scope, response, body);
      url = webAddress(location, url);
    }
    throw new Error(`${given} redirects more than ${MAX_REDIRECTS} times`);
  },
});

/**
 * With a base, a relative target such as "/page" is resolved against the redirecting address. The
 * scheme is checked after that, so a redirect to a file address is refused like a given one.
 */
function webAddress(text: string, base?: string): string {
  const url = URL.canParse(text, base) ? new URL(text, base) : undefined;
  if (url?.protocol !== 'http:' && url?.protocol !== 'https:') throw new Error(`Not an http or https address: ${text}`);
  return url.href;
}

async function download(url: string, signal: AbortSignal): Promise<{ response: Response; body: Buffer }> {
  // Uses a timer, because a time-out signal that only `AbortSignal.any` refers to may be garbage-collected before it
  // fires.
  const limit = new AbortController();
  const timer = setTimeout(() => limit.abort(new Error(`${url} timed out after ${TIMEOUT_MS / 1000} s`)), TIMEOUT_MS);
  try {
    // The abort of the run and the time limit both end the request as well as the reading of the
    // body. Manual redirects hand the 3xx answer to the caller, which must check its target first.
    const response = await fetch(url, { redirect: 'manual', signal: AbortSignal.any([signal, limit.signal]) });
    const chunks: Uint8Array[] = [];
    let size = 0;
    for await (const chunk of response.body ?? []) {
      // Counts what really arrives, so an answer that does not state its length is limited too.
      size += chunk.length;
      if (size > MAX_BODY_BYTES)
        throw new Error(`${url} is larger than ${MAX_BODY_BYTES} bytes; download it with a command`);
      chunks.push(chunk);
    }
    return { response, body: Buffer.concat(chunks) };
  } finally {
    // Cleared only after the body, so the limit covers the whole download. A timer left behind
    // would keep the process alive.
    clearTimeout(timer);
  }
}

function resultOf(scope: RunScope, { ok, status, url, headers }: Response, body: Buffer): ToolResult {
  const image = ok && seesImages(scope) && imageOf(body);
  if (image) return { output: `Image: ${url}`, images: [image] };
  const type = headers.get('content-type') ?? '';
  const decoded = body.includes(0) ? undefined : decode(body, type);
  const text = decoded && type.includes('html') ? textOfHtml(decoded) : decoded;
  // Comes before the check for binary content, so that a failed request reports its status
  // whatever its body is. An empty body is decoded to an empty text and is a valid result; only
  // undefined means binary.
  if (!ok)
    throw new Error(`${url} answered with status ${status}\n${cutEnd(text ?? '', MAX_COMPLAINT_CHARACTERS)}`.trim());
  if (text === undefined) throw new Error(`${url} is binary (${type}); download it with a command`);
  return { output: text };
}

function decode(body: Buffer, contentType: string): string {
  // The header stands before the start of the page, so its charset wins over one in a meta tag.
  // Latin1 turns any byte into a character, which keeps the ASCII names readable before the
  // encoding is known.
  const charset = /charset=["']?([\w-]+)/i.exec(`${contentType} ${body.toString('latin1', 0, HEAD_BYTES)}`)?.[1];
  try {
    return decodeAs(charset ?? 'utf-8', body);
  } catch {
    // The encoding is unknown.
    return body.toString();
  }
}
