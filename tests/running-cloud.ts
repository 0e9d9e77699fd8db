/*
 * Starts the local cloud as a child process and talks to it over HTTP. `start` learns the address
 * from the output of the process, `control` sends requests to that address, and `stop` ends the
 * process and deletes its data folder.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { until } from './until.ts';

const PROGRAM = fileURLToPath(new URL('../platform/cloud/build/velmor-cloud', import.meta.url));

/** The built local cloud, on a free port and with data of its own. */
export class RunningCloud {
  private constructor(
    readonly origin: string,
    private readonly process: ChildProcess,
    private readonly data: string,
  ) {}

  static async start(): Promise<RunningCloud> {
    const data = mkdtempSync(join(tmpdir(), 'velmor-cloud-'));
    // Port 0 lets the system choose a free port, so the real one is known only from what the
    // program prints.
    const cloud = spawn(process.execPath, [PROGRAM, '--port', '0', '--data', data], {
      stdio: ['ignore', 'pipe', 'inherit'],
    });
    let output = '';
    cloud.stdout.on('data', (text) => (output += text));
    // The pattern gives null until the whole address has arrived, and output is collected because
    // it may come in pieces.
    const [origin] = await until('the local cloud', () => /http:\/\/127\.0\.0\.1:\d+/.exec(output));
    return new RunningCloud(origin, cloud, data);
  }

  /** Calls one of its test controls: `control('POST', 'replies', [{ text: 'Hello' }])`. */
  async control<Answer = unknown>(method: string, name: string, body?: unknown): Promise<Answer> {
    const response = await fetch(`${this.origin}/__dev/${name}`, {
      method,
      headers: { 'X-Velmor-Dev': '1', 'Content-Type': 'application/json' },
      body: body === undefined ? undefined : JSON.stringify(body),
    });
    if (!response.ok) throw new Error(`${method} /__dev/${name}: ${response.status} ${await response.text()}`);
    return (await response.json()) as Answer;
  }

  /** The sign-in code that this phone has been sent. */
  codeFor(phone: string): Promise<string> {
    return until(`a code for ${phone}`, async () => {
      const codes = await this.control<{ phone: string; code: string }[]>('GET', 'codes');
      return codes.find((each) => each.phone === phone)?.code;
    });
  }

  async stop(): Promise<void> {
    // `kill` returns false if the process has already gone; its exit event would then never come.
    // The folder is deleted only after the exit, when nothing writes to it.
    if (this.process.kill('SIGKILL')) await once(this.process, 'exit');
    rmSync(this.data, { recursive: true, force: true });
  }
}
