import { type ChildProcess, spawn } from 'node:child_process';
import { randomInt, randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import type { AgentSession, SessionSnapshot } from '@velmor/shared/agent-server/session';
import { WAIT_LIMIT_MS } from '../../../shared/testing/until.ts';
import { workspaceIdOf } from '../identifiers.ts';
import { EventReader } from './event-reader.ts';

export const SERVER_EXECUTABLE = fileURLToPath(
  new URL('../../../packages/main/resouces/halden-server', import.meta.url),
);

const PORTS_OF_A_PROCESS = 160;

/** Another run of the tests on this machine begins elsewhere. */
let lastPort = randomInt(PORTS_OF_A_PROCESS);

export interface ServerSetUp {
  /** The global "zarn.jsonc". */
  configuration?: object | string;
  /** Files of the workspace, by relative path; anything but a text is written as JSON. */
  files?: Record<string, object | string>;
  /** Added to the environment; undefined takes a variable away. */
  variables?: Record<string, string | undefined>;
}

export interface CallOptions {
  /** Which tokens go along: both as from the pages (the default), the bearer alone as from a phone, or none. */
  as?: 'host' | 'client' | 'nobody';
  headers?: Record<string, string>;
}

// biome-ignore lint/suspicious/noExplicitAny: a test says what it expects by comparing, not by declaring
export interface Answer<Body = any> {
  status: number;
  headers: Headers;
  /** Undefined for an empty answer. */
  body: Body;
}

/** Starts the built `halden-server` in new folders and resolves when it is healthy. End it with `dispose`. */
export async function startServer(setUp: ServerSetUp = {}): Promise<RunningServer> {
  const server = new RunningServer(await freePort(), setUp);
  try {
    await server.start();
  } catch (error) {
    await server.dispose();
    throw error;
  }
  return server;
}

/** The real executable, started as the host starts it, and a plain client for it. */
export class RunningServer {
  readonly root = realpathSync(mkdtempSync(join(tmpdir(), 'halden-')));
  readonly workspace = join(this.root, 'workspace');
  readonly workspaceID = workspaceIdOf(this.workspace);
  /** Prefix of the agent's routes of the workspace. */
  readonly agent = `/w/${this.workspaceID}/zarn`;
  /** Prefix of the managing routes of the workspace. */
  readonly managing = `/workspace/${this.workspaceID}`;
  readonly tokens = { client: randomUUID(), host: randomUUID() };
  readonly globalFile = join(this.root, 'config', 'zarn.jsonc');
  /** Holds the databases and the log folder. */
  readonly data = join(this.root, 'data', 'zarn');
  readonly url: string;
  /** Everything printed, by all starts. */
  readonly output = { stdout: '', stderr: '' };

  private child: ChildProcess | undefined;
  private exit: Promise<number | null> = Promise.resolve(null);
  readonly variables: NodeJS.ProcessEnv;

  constructor(
    readonly port: number,
    { configuration = {}, files = {}, variables }: ServerSetUp = {},
  ) {
    this.url = `http://127.0.0.1:${port}`;
    const folder = (name: string) => {
      mkdirSync(join(this.root, name));
      return join(this.root, name);
    };
    const home = folder('home');
    folder('workspace');
    this.variables = {
      PATH: process.env.PATH,
      HOME: home,
      ZARN_TEST_HOME: home,
      HALDEN_USER_HOME: folder('user'),
      HALDEN_DATA_DIR: join(this.root, 'server'),
      HALDEN_TOKEN: this.tokens.client,
      HALDEN_HOST_TOKEN: this.tokens.host,
      XDG_DATA_HOME: folder('data'),
      XDG_CONFIG_HOME: folder('xdg-config'),
      XDG_CACHE_HOME: folder('cache'),
      XDG_STATE_HOME: folder('state'),
      ZARN_CONFIG_DIR: folder('config'),
      ...variables,
    };
    writeTestFile(this.globalFile, configuration);
    for (const [path, content] of Object.entries(files)) writeTestFile(join(this.workspace, path), content);
  }

  get pid(): number {
    if (this.child?.pid === undefined) throw new Error('The server is not running');
    return this.child.pid;
  }

  /** Starts the process, also again after `stop`, with the same port and tokens. Resolves with its exit code. */
  launch(): Promise<number | null> {
    const where = ['--host', '127.0.0.1', '--port', String(this.port), '--workspace', this.workspace];
    const how = ['--approval', 'auto', '--approval-timeout', '30000', '--log-format', 'json'];
    const child = spawn(SERVER_EXECUTABLE, [...where, ...how, '--zarn-directory', this.workspace], {
      cwd: this.variables.HOME,
      env: this.variables,
      detached: true,
      stdio: ['ignore', 'pipe', 'pipe'],
    });
    for (const name of ['stdout', 'stderr'] as const) {
      child[name].setEncoding('utf8').on('data', (text) => {
        this.output[name] += text;
      });
    }
    this.child = child;
    this.exit = once(child, 'close').then(() => {
      this.child = undefined;
      return child.exitCode;
    });
    return this.exit;
  }

  /** Launches and waits until the server is healthy. */
  async start(): Promise<void> {
    const printed = this.output.stdout.length;
    const ended = this.launch().then((code) => {
      throw new Error(`The server ended with ${code}: ${this.output.stderr}`);
    });
    // The health check alone does not prove it: another test's server may have taken the port.
    const listening = until(() => !this.child || this.output.stdout.includes('Listening', printed));
    await Promise.race([listening.then(() => this.child ?? ended), ended]);
    await this.ok('GET', '/health');
  }

  /** Signals the server's process group, as the host does, and resolves with the exit code. */
  stop(signal: 'SIGTERM' | 'SIGKILL' = 'SIGTERM'): Promise<number | null> {
    if (this.child?.exitCode === null && this.child.signalCode === null) process.kill(-this.pid, signal);
    return this.exit;
  }

  async dispose(): Promise<void> {
    await this.stop();
    rmSync(this.root, { recursive: true, force: true });
  }

  /** A text is sent as it stands, any other body as JSON. */
  async call(method: string, path: string, body?: unknown, options?: CallOptions): Promise<Answer> {
    const response = await fetch(this.url + path, {
      method,
      headers: { 'Content-Type': 'application/json', ...this.headers(options) },
      body: typeof body === 'string' ? body : JSON.stringify(body),
      redirect: 'error',
    });
    const text = await response.text();
    return { status: response.status, headers: response.headers, body: text ? JSON.parse(text) : undefined };
  }

  /** The body of a call that must succeed. */
  async ok<Body = Answer['body']>(method: string, path: string, body?: unknown, options?: CallOptions): Promise<Body> {
    const answer = await this.call(method, path, body, options);
    if (answer.status >= 300) throw new Error(`${method} ${path}: ${answer.status} ${JSON.stringify(answer.body)}`);
    return answer.body;
  }

  headers({ as = 'host', headers }: CallOptions = {}): Record<string, string> {
    return {
      ...(as !== 'nobody' && { Authorization: `Bearer ${this.tokens.client}` }),
      ...(as === 'host' && { 'X-Halden-Host-Token': this.tokens.host }),
      ...headers,
    };
  }

  /** Opens the stream of all workspaces, or another by its path, and resolves when it is connected. */
  events(path = '/zarn/global/event'): Promise<EventReader> {
    return EventReader.open(this.url + path, this.headers({ as: 'client' }));
  }

  createSession(body: object = {}, options?: CallOptions): Promise<AgentSession> {
    return this.ok('POST', `${this.agent}/session`, body, options);
  }

  /** Resolves when the prompt is accepted; wait for the run on an event stream. */
  prompt(sessionID: string, text: string, more: object = {}): Promise<void> {
    const body = { parts: [{ type: 'text', text }], ...more };
    return this.ok('POST', `${this.agent}/session/${sessionID}/prompt_async`, body);
  }

  async snapshot(sessionID: string): Promise<SessionSnapshot> {
    return (await this.ok('GET', `${this.managing}/sessions/${sessionID}/snapshot`)).item;
  }
}

/** Asks again and again until there is an answer, and resolves with it. */
export async function until<Value>(look: () => Value | Promise<Value>): Promise<NonNullable<Value>> {
  const deadline = Date.now() + WAIT_LIMIT_MS;
  for (;;) {
    const value = await look();
    if (value) return value;
    if (Date.now() > deadline) throw new Error(`Waited in vain for ${look}`);
    await delay(5);
  }
}

export function writeTestFile(path: string, content: object | string): void {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, typeof content === 'string' ? content : JSON.stringify(content));
}

/** A port for a server that starts later, and starts again after a stop. No other test may take it meanwhile. */
export async function freePort(): Promise<number> {
  // Below the ports that the system gives out, and in a range of its own for each of the parallel test processes.
  const first = 10_100 + (Number(process.env.VITEST_POOL_ID ?? 0) % 60) * PORTS_OF_A_PROCESS;
  for (;;) {
    lastPort = (lastPort + 1) % PORTS_OF_A_PROCESS;
    // Kept, because other calls go on counting meanwhile.
    const port = first + lastPort;
    if (await isFree(port)) return port;
  }
}

async function isFree(port: number): Promise<boolean> {
  const probe = createServer();
  try {
    await once(probe.listen(port, '127.0.0.1'), 'listening');
  } catch {
    return false;
  }
  await once(probe.close(), 'close');
  return true;
}
