import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import { until } from '../../../shared/testing/until.ts';

/** A system browser that only records the addresses that it gets. Start the program with `options`. */
export function recordingBrowser() {
  const folder = mkdtempSync(join(tmpdir(), 'velmor-browser-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const record = join(folder, 'opened');
  writeFileSync(record, '');
  writeFileSync(join(folder, 'xdg-open'), `#!/bin/sh\necho "$1" >> '${record}'\n`, { mode: 0o755 });
  let read = 0;
  return {
    options: { environment: { PATH: `${folder}:${process.env.PATH}` } },
    /** Waits for the next address. */
    async opened(): Promise<string> {
      const index = read++;
      return until('an address in the browser', () => readFileSync(record, 'utf8').split('\n')[index]);
    },
  };
}
