/*
 * Lets tests look at the requests that the cloud receives and spoil its answers. `watch` sees a
 * request first: it logs it, takes the first fault that matches, and either lets the real handler
 * answer or delays, replaces or breaks the answer. The routes under /__dev/ read and reset the
 * same log and fault list, and also reach the scripted replies and the accounts. All of this state
 * lives in memory.
 */
import { Hono, type MiddlewareHandler } from 'hono';
import { z } from 'zod';
import type { Accounts } from './accounts.ts';
import type { ScriptedReplies } from './scripted-replies.ts';

const LOG_LENGTH = 500;
/** Longer bodies, such as uploads, are not kept. */
const LOGGED_BODY_BYTES = 2 * 1024 * 1024;
const LOG_BYTES = 32 * 1024 * 1024;
/**
 * In lower case, because the header names of a request arrive that way and are compared exactly.
 */
const SECRET_HEADERS = ['authorization', 'cookie', 'x-api-key', 'x-csrf-token'];
/**
 * The first three words match anywhere in a name, so "accessToken" is hidden. "code" and "apiKey"
 * must be the whole name, so "codeName" stays readable.
 */
const SECRET_FIELD = /token|password|secret|^(?:code|apiKey)$/i;

const Fault = z.object({
  method: z.string().optional(),
  /** Without the query; "*" at the end stands for any rest. */
  path: z.string(),
  times: z.number().int().positive().default(1),
  delayMs: z.number().nonnegative().default(0),
  /** Answers with this status, and headers and body, in place of the real answer. */
  status: z.number().int().min(200).max(599).optional(),
  headers: z.record(z.string(), z.string()).default({}),
  body: z.unknown().optional(),
  /** Stops answering, or breaks the connection: at once, or after so many bytes of the real answer. */
  hang: z.boolean().default(false),
  cut: z.boolean().default(false),
  afterBytes: z.number().int().positive().optional(),
});
type Fault = z.infer<typeof Fault>;

const Balance = z.object({ phone: z.string(), balance: z.number() });

interface LoggedRequest {
  time: string;
  method: string;
  path: string;
  query: Record<string, string>;
  headers: Record<string, string>;
  body: string;
  /** 0 while the answer has not begun. */
  status: number;
}

/** What tests need to see and to break. Everything under /__dev/ wants a header that no foreign web page can send. */
export class TestControls {
  private readonly requests: LoggedRequest[] = [];
  private loggedBytes = 0;
  private faults: Fault[] = [];

  readonly watch: MiddlewareHandler = async (c, next) => {
    // Control requests go past the log and the faults. Otherwise a fault for "*" would also hit
    // the request that is meant to remove it.
    if (c.req.path.startsWith('/__dev/')) {
      if (c.req.header('X-Velmor-Dev') !== '1') return c.json({ error: 'The header X-Velmor-Dev: 1 is missing.' }, 403);
      return next();
    }
    // Logged before anything is answered, so a test can see a request that still hangs. Hono keeps
    // the text that is read here, and the handler can read the body again.
    const entry = this.log({
      time: new Date().toISOString(),
      method: c.req.method,
      path: c.req.path,
      query: c.req.query(),
      headers: c.req.header(),
      body: isShortJson(c.req.header()) ? await c.req.text() : '',
      status: 0,
    });
    const fault = this.nextFault(entry);
    if (!fault) await next();
    else {
      if (fault.delayMs > 0) await pause(fault.delayMs, c.req.raw.signal);
      // Comes before `next`, so the real handler does not run and changes nothing. A status
      // therefore also wins over `hang` and `cut`.
      if (fault.status !== undefined) return answerOf(fault);
      // With no time given, this pause ends only when the client gives up.
      if (fault.hang && !fault.afterBytes) await pause(undefined, c.req.raw.signal);
      await next();
      // From here the handler has done its work, and only its answer is spoiled on the way to the
      // client.
      if (fault.cut || fault.hang) c.res = broken(c.res, fault);
    }
    entry.status = c.res.status;
  };

  routes(accounts: Accounts, scripted: ScriptedReplies): Hono {
    const routes = new Hono();
    routes.get('/__dev/requests', (c) => c.json(this.requests.map(withoutSecrets)));
    routes.delete('/__dev/requests', (c) => {
      // The byte count must be reset together with the list, or `log` would go on counting bodies
      // that are gone and drop new entries too early.
      this.requests.length = 0;
      this.loggedBytes = 0;
      return c.json({ ok: true });
    });
    routes.post('/__dev/fault', async (c) => {
      this.faults.push(Fault.parse(await c.req.json()));
      return c.json({ ok: true });
    });
    routes.delete('/__dev/fault', (c) => {
      this.faults = [];
      return c.json({ ok: true });
    });
    routes.post('/__dev/replies', async (c) => {
      scripted.add(await c.req.json());
      return c.json({ ok: true });
    });
    routes.delete('/__dev/replies', (c) => {
      scripted.clear();
      return c.json({ ok: true });
    });
    routes.get('/__dev/codes', (c) => c.json(accounts.validCodes().map(({ phone, code }) => ({ phone, code }))));
    routes.post('/__dev/balance', async (c) => {
      const { phone, balance } = Balance.parse(await c.req.json());
      const account = accounts.ofPhone(phone);
      if (!account) return c.json({ error: `Nobody has signed in with ${phone} yet.` }, 404);
      accounts.change(account, { balance });
      return c.json({ ok: true });
    });
    return routes;
  }

  /**
   * Drops the oldest entries until both limits hold. It returns the very object it stored, so that
   * `watch` can fill in the status later.
   */
  private log(entry: LoggedRequest): LoggedRequest {
    this.requests.push(entry);
    this.loggedBytes += entry.body.length;
    while (this.requests.length > LOG_LENGTH || this.loggedBytes > LOG_BYTES)
      this.loggedBytes -= this.requests.shift()?.body.length ?? 0;
    return entry;
  }

  private nextFault({ method, path }: LoggedRequest): Fault | undefined {
    const fault = this.faults.find(
      (each) =>
        (each.method === undefined || each.method.toUpperCase() === method) &&
        (each.path.endsWith('*') ? path.startsWith(each.path.slice(0, -1)) : path === each.path),
    );
    if (!fault) return undefined;
    fault.times -= 1;
    this.faults = this.faults.filter((each) => each.times > 0);
    return fault;
  }
}

function isShortJson(headers: Record<string, string>): boolean {
  // A request without a Content-Length counts as 0 here, so its body is not read and is logged as
  // ''.
  const length = Number(headers['content-length'] ?? 0);
  return length > 0 && length <= LOGGED_BODY_BYTES && !headers['content-type']?.startsWith('multipart/');
}

function withoutSecrets({ query, headers, body, ...entry }: LoggedRequest) {
  return {
    ...entry,
    query: cut(query),
    headers: Object.fromEntries(
      Object.entries(headers).map(([name, value]) => [name, SECRET_HEADERS.includes(name) ? '***' : value]),
    ),
    body: cut(parsed(body)),
  };
}

/**
 * Walks lists and objects to any depth and builds copies, so the logged values stay as they are.
 * {"user":{"password":"x"}} becomes {"user":{"password":"***"}}.
 */
function cut(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(cut);
  if (typeof value !== 'object' || value === null) return value;
  return Object.fromEntries(
    Object.entries(value).map(([name, field]) => [
      name,
      typeof field === 'string' && SECRET_FIELD.test(name) ? '***' : cut(field),
    ]),
  );
}

function parsed(body: string): unknown {
  try {
    return JSON.parse(body);
  } catch {
    // Text that is not JSON is returned as it is, and so is the '' of a request whose body was not
    // read.
    return body;
  }
}

function answerOf({ status, headers, body }: Fault): Response {
  // A string goes out unchanged, which lets a test send malformed JSON. Other values are
  // serialized.
  if (typeof body === 'string' || body === undefined) return new Response(body as string, { status, headers });
  return Response.json(body, { status, headers });
}

/** Waits for the time given, without one for ever, and no longer than the client does. */
function pause(ms: number | undefined, signal: AbortSignal): Promise<void> {
  return new Promise((resolve) => {
    const timer = ms === undefined ? undefined : setTimeout(resolve, ms);
    signal.addEventListener('abort', () => {
      clearTimeout(timer);
      resolve();
    });
  });
}

/** The answer up to the given byte; then silence or a broken connection. */
function broken(answer: Response, { cut, afterBytes = 0 }: Fault): Response {
  // Counts the bytes that may still pass. With `afterBytes` 10 and chunks of 6 and 8 bytes, the
  // first passes whole and leaves 4, then 4 bytes of the second pass and the stream breaks. With
  // 0, nothing of the first chunk passes.
  let left = afterBytes;
  const body = answer.body?.pipeThrough(
    new TransformStream<Uint8Array, Uint8Array>({
      transform(chunk, controller) {
        if (left > 0) controller.enqueue(chunk.subarray(0, left));
        left -= chunk.length;
        if (left > 0) return undefined;
        if (cut) return controller.error(new Error('The connection is broken on purpose.'));
        // A promise that never settles keeps the stream from taking another chunk or closing, so
        // the client waits in silence.
        return new Promise(() => {});
      },
    }),
  );
  // Passing the old answer as the options carries over its status and headers.
  return new Response(body, answer);
}
