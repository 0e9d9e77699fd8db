/*
 * Tests the request functions and the event stream reader at the level of `fetch`. `slowServer`
 * holds each request open until a test answers it, which makes order, queueing and time limits
 * visible, while `answerWith` gives the same reply at once. Log lines are read back from the test
 * host. The stream tests build their own response bodies.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { installTestHost } from '../testing/test-host.ts';
import { parseSseStream } from './event-stream-reader.ts';
import { requestBinary, requestJson } from './http-request.ts';

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/** A server that answers each request when the test allows it. */
function slowServer() {
  const host = installTestHost();
  // A map keeps the order of insertion, so its keys tell in which order the requests started.
  const open = new Map<string, (response: Response) => void>();
  vi.stubGlobal(
    'fetch',
    (url: string, { signal }: { signal: AbortSignal }) =>
      new Promise((resolve, reject) => {
        // Like the real `fetch`, it refuses a signal that is already aborted, before the request
        // is listed as started.
        signal.throwIfAborted();
        signal.addEventListener('abort', () => reject(signal.reason));
        open.set(url, resolve);
      }),
  );
  return {
    started: () => [...open.keys()],
    // The body "1" is valid JSON, which `requestJson` needs.
    answer: (url: string) => open.get(url)?.(new Response('1')),
    log: () => host.got('log:write').map((line) => (line as { message: string }).message),
  };
}

const answerWith = (body: string | null, init?: ResponseInit) =>
  vi.stubGlobal('fetch', async () => new Response(body, init));

test('three queued requests run at a time, high ones first, and an aborted one frees its slot', async () => {
  const server = slowServer();
  const abort = new AbortController();
  const queue = (path: string, options = {}) => requestJson('', path, { useQueue: true, ...options });
  const first = ['/a', '/b', '/c'].map((path) => queue(path));
  // The rejection is caught at once, so that it is not reported as unhandled before the test
  // awaits it.
  const aborted = queue('/gone', { signal: abort.signal }).catch((error) => error);
  const rest = [queue('/d'), queue('/e'), queue('/high', { priority: 'high' })];
  // The three slots are taken, so this one is still waiting. The queue gets no signal: the request
  // fails only when its turn comes, and then gives its slot to the next.
  abort.abort();
  expect(server.started()).toEqual(['/a', '/b', '/c']);

  for (const path of ['/a', '/b', '/c']) server.answer(path);
  // "/high" was queued last but starts first; "/gone" never shows up.
  await vi.waitFor(() => expect(server.started().slice(3)).toEqual(['/high', '/d', '/e']));
  expect(await aborted).toMatchObject({ name: 'AbortError', message: 'Aborted' });
  // Answering the first three again does nothing, since their promises are settled.
  for (const path of server.started()) server.answer(path);
  await Promise.all([...first, ...rest]);
});

test('a timeout is distinguished from an abort, and no search text is logged', async () => {
  vi.useFakeTimers();
  const server = slowServer();
  const abort = new AbortController();
  const outcome = (path: string, options: object) => requestJson('', path, options).catch((error) => error.message);
  const outcomes = [
    outcome('/late?a=1&search=secret', {}),
    outcome('/unlimited?a=1', { timeoutMs: 0, signal: abort.signal }),
  ];
  // Passes the default limit of 10 seconds for "/late", while the other request, with limit 0, is
  // still open.
  await vi.advanceTimersByTimeAsync(60_000);
  abort.abort();
  expect(await Promise.all(outcomes)).toEqual(['Request timed out.', 'Aborted']);
  // The first line counts one request in flight, the unlimited one. Its own line keeps the query,
  // because only a query with `search` is cut off.
  expect(server.log()).toEqual([
    '[hd-rest] GET /late FAIL 10000ms in-flight=1 Request timed out.',
    '[hd-rest] GET /unlimited?a=1 ABORTED 60000ms in-flight=0',
  ]);
});

// The last row shows the order of steps: the body is parsed before the status is examined, so HTML
// ends in a `SyntaxError` even with status 502.
test.each<[string | null, ResponseInit, unknown]>([
  [null, { status: 204 }, null],
  ['{"a":"b\uFFFD"}', {}, { a: 'b' }],
  ['', { status: 500, statusText: 'Broken' }, { status: 500, code: 'request_failed', message: 'Broken' }],
  ['{"code":"busy","message":"Wait","details":[1]}', { status: 409 }, { code: 'busy', message: 'Wait', details: [1] }],
  ['<html>', { status: 502 }, { name: 'SyntaxError' }],
])('the body %j with %j', async (body, init, expected) => {
  answerWith(body, init);
  expect([await requestJson('', '/').catch((error) => error)]).toMatchObject([expected]);
});

// When both forms of the name are present, the one that comes first in the header wins.
test.each([
  [`attachment; filename*=UTF-8''%E6%8A%A5.txt; filename="b.txt"`, '报.txt'],
  [`attachment; FILENAME="b c.txt"; filename*=UTF-8''a.txt`, 'b c.txt'],
  ['inline', null],
])('a download with %s is named %s', async (disposition, filename) => {
  answerWith('x', { headers: { 'Content-Disposition': disposition } });
  expect(await requestBinary('', '/')).toMatchObject({ filename });
});

test('an event stream returns the same events wherever it is split', async () => {
  // Covers a comment, mixed line ends, data over two lines, the end mark, invalid JSON and a
  // missing space after the colon. The last block lacks its blank line and must not appear.
  const text =
    ': hi\n\nevent: x\r\ndata: {"a":\r\ndata: "字"}\r\n\r\ndata: [DONE]\n\ndata: nonsense\n\ndata:2\n\ndata: 3\n';
  const bytes = new TextEncoder().encode(text);
  vi.spyOn(console, 'debug').mockImplementation(() => {});
  // Cuts at every byte, so also inside the three bytes of "字" and between "\r" and "\n".
  for (let cut = 0; cut <= bytes.length; cut++) {
    const body = new ReadableStream({
      start(stream) {
        stream.enqueue(bytes.slice(0, cut));
        stream.enqueue(bytes.slice(cut));
        stream.close();
      },
    });
    const events = [];
    for await (const event of parseSseStream(new Response(body))) events.push(event);
    expect(events).toEqual([{ a: '字' }, 2]);
  }
});

test('an abort ends a silent event stream', async () => {
  const abort = new AbortController();
  // `next()` runs the generator up to its first read, so it already listens for the abort that
  // follows.
  const next = parseSseStream(new Response(new ReadableStream()), abort.signal).next();
  abort.abort();
  expect(await next).toMatchObject({ done: true });
});
