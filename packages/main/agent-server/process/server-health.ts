import { setTimeout as sleep } from 'node:timers/promises';
import { fieldsOf } from '@velmor/shared/is-record';

const WAIT_LIMIT_MS = 60_000;
const PROBE_LIMIT_MS = 2000;
const SHORTEST_PAUSE_MS = 5;
const LONGEST_PAUSE_MS = 500;
/** The pause between two probes, as a share of the time waited so far. It limits how much probing delays a start. */
const PAUSE_SHARE = 0.03;

/** Resolves when a server that accepts this token answers at this address. Rejects when the signal fires. */
export async function waitUntilHealthy(url: string, token: string, signal: AbortSignal): Promise<void> {
  const began = performance.now();
  for (;;) {
    const healthy = await probe(url, token, signal);
    signal.throwIfAborted();
    if (healthy) return;
    const waited = performance.now() - began;
    if (waited >= WAIT_LIMIT_MS) throw new Error(`Health check timeout after ${WAIT_LIMIT_MS}ms: ${url}/health`);
    await sleep(Math.min(Math.max(waited * PAUSE_SHARE, SHORTEST_PAUSE_MS), LONGEST_PAUSE_MS));
  }
}

async function probe(url: string, token: string, waiting: AbortSignal): Promise<boolean> {
  const limit = new AbortController();
  const timer = setTimeout(() => limit.abort(), PROBE_LIMIT_MS);
  const signal = AbortSignal.any([waiting, limit.signal]);
  try {
    const health = await fetch(`${url}/health`, { signal });
    const { ok, version } = fieldsOf(await health.json());
    if (!health.ok || ok !== true || !version) return false;
    // Another user's copy of the program may have taken the port meanwhile, and its server is healthy too.
    const own = await fetch(`${url}/workspaces`, { headers: { Authorization: `Bearer ${token}` }, signal });
    await own.arrayBuffer();
    return own.status !== 401;
  } catch {
    return false;
  } finally {
    clearTimeout(timer);
  }
}
