import { once } from 'node:events';
import { setTimeout as sleep } from 'node:timers/promises';
import { fieldsOf } from '@velmor/shared/is-record';

const WAIT_LIMIT_MS = 60_000;
const PROBE_LIMIT_MS = 2000;
const PROBE_PAUSE_MS = 500;

/**
 * Resolves when the server answers at its address. Nothing is sent there before the server's process has reported that it
 * listens, because until then another user's program may listen on the port. Rejects when `over` is aborted.
 */
export async function waitUntilHealthy(url: string, listening: Promise<void>, over: AbortController): Promise<void> {
  const { signal } = over;
  const timeout = new Error(`Health check timeout after ${WAIT_LIMIT_MS}ms: ${url}/health`);
  const timer = setTimeout(() => over.abort(timeout), WAIT_LIMIT_MS);
  await Promise.race([listening, once(signal, 'abort')]);
  while (!signal.aborted && !(await probe(url, signal))) await sleep(PROBE_PAUSE_MS);
  clearTimeout(timer);
  signal.throwIfAborted();
}

async function probe(url: string, waiting: AbortSignal): Promise<boolean> {
  const limit = new AbortController();
  const timer = setTimeout(() => limit.abort(), PROBE_LIMIT_MS);
  try {
    const health = await fetch(`${url}/health`, { signal: AbortSignal.any([waiting, limit.signal]) });
    const { ok, version } = fieldsOf(await health.json());
    return health.ok && ok === true && Boolean(version);
  } catch {
    return false;
  } finally {
    clearTimeout(timer);
  }
}
