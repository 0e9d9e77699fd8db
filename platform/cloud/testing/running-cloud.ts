import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { START_LIMIT_MS, until } from '../../../shared/testing/until.ts';

export const CLOUD_PROGRAM = fileURLToPath(new URL('../build/velmor-cloud', import.meta.url));

/** The built local cloud, on a free port and with its own data folder. */
export class RunningCloud {
  readonly data = mkdtempSync(join(tmpdir(), 'velmor-cloud-'));
  origin = '';
  /** What it has written to the terminal since its last start. */
  output = '';
  private process: ChildProcess | undefined;

  private constructor(
    private readonly settings: NodeJS.ProcessEnv,
    private readonly switches: string[],
  ) {}

  /** It gets these variables alone: a developer's own model server must not answer a test. */
  static async start(settings: NodeJS.ProcessEnv = {}, switches = ['--test-controls']): Promise<RunningCloud> {
    const cloud = new RunningCloud(settings, switches);
    await cloud.launch();
    return cloud;
  }

  /** Ends it, and after `whileDown` starts it again with the same data, on another port. */
  async restart(signal: NodeJS.Signals, whileDown?: () => Promise<unknown>): Promise<void> {
    await this.end(signal);
    await whileDown?.();
    await this.launch();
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
    await this.end('SIGKILL');
    rmSync(this.data, { recursive: true, force: true });
  }

  private async launch(): Promise<void> {
    this.output = '';
    this.process = spawn(process.execPath, [CLOUD_PROGRAM, '--port', '0', '--data', this.data, ...this.switches], {
      env: this.settings,
      stdio: ['ignore', 'pipe', 'inherit'],
    });
    this.process.stdout?.setEncoding('utf8').on('data', (text) => (this.output += text));
    const findOrigin = () => /http:\/\/127\.0\.0\.1:\d+/.exec(this.output);
    [this.origin] = await until('the local cloud', findOrigin, START_LIMIT_MS);
  }

  private async end(signal: NodeJS.Signals): Promise<void> {
    if (this.process?.kill(signal)) await once(this.process, 'exit');
  }
}
