/*
 * Measures how far the host's peak memory rises while it answers one feedback request with large
 * logs on disk. The program starts, signs in and settles first, and the logs are written after
 * that. The peak is then reset, read, and read again after the request, and both readings go into
 * a single figure with its goal.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { gzipSync } from 'node:zlib';
import { RunningCloud } from '../../platform/cloud/testing/running-cloud.ts';
import { type Figure, surplus } from '../../scripts/figure.ts';
import { RunningProgram } from '../testing/running-program.ts';
import { TestHome } from '../testing/test-home.ts';

const MB = 1024 * 1024;
const MEMORY_GOAL_MB = 64;
const SETTLE_MS = 5000;

export const title = 'Diagnostics';

export async function* measure(): AsyncIterable<Figure> {
  const home = new TestHome();
  const cloud = await RunningCloud.start();
  try {
    const program = await RunningProgram.start({ home, cloud });
    await program.signIn();
    await pause(SETTLE_MS);
    writeLogs(home.userData);

    const proc = `/proc/${program.host.process.pid}`;
    // The kernel states VmHWM in kB, so 204800 becomes 200 MB. If the line is missing, the result
    // is NaN, not an error.
    const peakMb = () => Number(/^VmHWM:\s+(\d+)/m.exec(readFileSync(`${proc}/status`, 'utf8'))?.[1]) / 1024;
    // Resets the peak value to the current size.
    writeFileSync(`${proc}/clear_refs`, '5');
    const bare = peakMb();
    const { code, msg } = await program.request('feedback:submit', {});
    const ours = peakMb();
    // The program ends before the answer's code is checked, so a refused request does not leave it
    // running.
    await program.stop();
    if (code !== 0) throw new Error(msg);
    yield surplus("the host's peak memory while it sends 100 MB of logs", { ours, bare, unit: 'MB' }, MEMORY_GOAL_MB);
  } finally {
    await Promise.all([cloud.stop(), home.remove()]);
  }
}

/** Five full host logs, four of them compressed, and three logs of the agent. Each reaches its limit in the archive. */
function writeLogs(userData: string): void {
  const agentLogs = join(userData, 'velmor-data/velmor-dev-data/xdg/data/zarn/log');
  // The agent's folder is created here, but `logs` must already exist.
  mkdirSync(agentLogs, { recursive: true });
  const full = logOf(10 * MB);
  const long = logOf(17 * MB);
  writeFileSync(join(userData, 'logs', 'full.log'), full);
  for (const name of ['a', 'b', 'c', 'd']) writeFileSync(join(userData, 'logs', `${name}.log.gz`), gzipSync(full));
  for (const name of ['a', 'b', 'c']) writeFileSync(join(agentLogs, `${name}.log`), long);
}

function logOf(bytes: number): string {
  const lineOf = (number: number) => {
    // This JSON text is encoded once more as part of the line, so each backslash of the path ends
    // up as four. The Chinese text takes three bytes per character.
    const message = `请求完成 ${JSON.stringify({ number, token: `t${number}`, path: `C:\\Users\\lin\\${number}.txt` })}`;
    return `${JSON.stringify({ timestamp: new Date(number * 137), level: 'info', message, source: 'main' })}\n`;
  };
  // One sample line sets the count, and `Array.from` drops the fraction. Lines with shorter
  // numbers are shorter, so the size is approximate.
  return Array.from({ length: bytes / Buffer.byteLength(lineOf(10_000)) }, (_, number) => lineOf(number)).join('');
}
