/*
 * Runs the agent program briefly to add or remove stored OAuth credentials. To add one, it starts
 * a server on a free loopback port, reads the address from the server's output, posts the
 * credential with a password made for this run, and then stops the process and waits for its end.
 * Removal is a single logout command. Both ways share one time limit.
 */
import { type ChildProcessByStdio, execFile, spawn } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import type { Readable } from 'node:stream';
import { promisify } from 'node:util';
import type { Environment } from '../../../agent-config/programs/sidecar-env.ts';
import type { ZarnCliCommand } from '../../../agent-config/programs/zarn-cli-path.ts';
import { untilAborted } from '../until-aborted.ts';

/** How to start the agent program, which alone writes its credential database. */
export interface AgentProgram extends ZarnCliCommand {
  cwd: string;
  env: Environment;
}

export interface McpOAuthCredential {
  integrationID: string;
  label: string;
  activate: true;
  value: {
    type: 'oauth';
    methodID: string;
    access: string;
    refresh: string;
    /**
     * Milliseconds since the epoch, or 0 when the server named no lifetime.
     */
    expires: number;
    metadata: { serverUrl: string; tokenType: string; scope?: string; issuer?: string; client?: object };
  };
}

const RUN_LIMIT_MS = 15_000;
const STOP_LIMIT_MS = 3000;
const KEPT_OUTPUT_CHARACTERS = 4096;

/** Stores tokens through a `zarn serve` process that runs only for this request. */
export async function handOverTokens(
  { command, args, cwd, env }: AgentProgram,
  credential: McpOAuthCredential,
  cancellation: AbortSignal,
): Promise<void> {
  const password = randomBytes(32).toString('hex');
  const limit = new AbortController();
  const timer = setTimeout(() => limit.abort(new Error('Zarn did not answer in time')), RUN_LIMIT_MS);
  // The caller's cancellation and the time limit both end the wait for the address as well as the
  // request.
  const signal = AbortSignal.any([cancellation, limit.signal]);
  const server = spawn(command, [...args, 'serve', '--hostname', '127.0.0.1', '--port', '0'], {
    cwd,
    env: { ...env, ZARN_PASSWORD: password },
    stdio: ['ignore', 'pipe', 'ignore'],
    windowsHide: true,
  });
  // Registered before the first await, so that an early end of the process is not missed.
  const closed = new Promise((resolve) => server.once('close', resolve));
  const kill = () => server.kill('SIGKILL');
  // Without this, the child could outlive the app when the app exits during the handover.
  process.once('exit', kill);
  try {
    const base = await untilAborted(listeningAddress(server), signal);
    const response = await fetch(`${base}/api/credential`, {
      method: 'POST',
      headers: { Authorization: `Basic ${btoa(`zarn:${password}`)}`, 'Content-Type': 'application/json' },
      body: JSON.stringify(credential),
      redirect: 'error',
      signal,
    });
    await response.body?.cancel();
    if (!response.ok) throw new Error('Zarn rejected MCP credentials');
  } finally {
    clearTimeout(timer);
    // Also runs after success, since the process serves only this request. If it is still there
    // after 3 seconds, SIGKILL follows.
    server.kill('SIGTERM');
    // A process that hangs would otherwise block every later authorisation.
    const lastResort = setTimeout(kill, STOP_LIMIT_MS);
    await closed;
    clearTimeout(lastResort);
    process.off('exit', kill);
  }
}

export async function removeStoredTokens(
  { command, args, cwd, env }: AgentProgram,
  integrationId: string,
  credentialId: string,
): Promise<void> {
  const options = { cwd, env, timeout: RUN_LIMIT_MS, killSignal: 'SIGKILL', windowsHide: true } as const;
  await promisify(execFile)(command, [...args, 'auth', 'logout', '--standalone', integrationId, credentialId], options);
}

/**
 * An exit before the address appears rejects at once instead of using up the time limit. A later
 * exit changes nothing, because the promise is settled.
 */
function listeningAddress(server: ChildProcessByStdio<null, Readable, null>): Promise<string> {
  return new Promise((resolve, reject) => {
    let output = '';
    server.on('error', reject);
    server.on('exit', () => reject(new Error('Zarn stopped')));
    server.stdout.setEncoding('utf8').on('data', (text: string) => {
      // The address may arrive in pieces, so the end of the output is kept and searched again. The
      // pattern wants white space after the port: if `:41` comes first and `23` with a line break
      // next, the result is port 4123, not 41.
      output = (output + text).slice(-KEPT_OUTPUT_CHARACTERS);
      const address = /server listening on (http:\/\/127\.0\.0\.1:\d+)\s/.exec(output)?.[1];
      if (address) resolve(address);
    });
  });
}
