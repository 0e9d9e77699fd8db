import { spawn } from 'node:child_process';
import type { Readable } from 'node:stream';

/** Starts an X display for tests, without a screen and without a window manager. */
export async function startTestDisplay(size = '1280x900'): Promise<{ name: string; stop(): Promise<void> }> {
  // The server picks a free number itself and writes it to the fourth pipe.
  const server = spawn('Xvfb', ['-displayfd', '3', '-screen', '0', `${size}x24`, '-nolisten', 'tcp', '-noreset'], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  });
  const ended = new Promise<void>((resolve) => server.once('close', () => resolve()));
  const number = await new Promise<string>((resolve, reject) => {
    server.once('error', reject);
    server.once('exit', () => reject(new Error('The test display did not start.')));
    (server.stdio[3] as Readable).once('data', (data: Buffer) => resolve(data.toString().trim()));
  });
  return {
    name: `:${number}`,
    async stop() {
      server.kill();
      await ended;
    },
  };
}
