/*
 * Runs a bundled installing program once per round, kills it part way, and checks what is left on
 * disk. Home, configuration folder and stored credentials are shared by the rounds, so each one
 * starts from whatever the earlier kills left. The rounds run one after another, because the
 * checks after a kill count on the names of all rounds so far.
 */
import { spawn } from 'node:child_process';
import { randomInt, randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { fileURLToPath } from 'node:url';
import { build } from 'rolldown';
import { expect, onTestFinished, test } from 'vitest';
import { RunningCloud } from '../../../../platform/cloud/testing/running-cloud.ts';
import { readJson, writeFiles } from '../../agent-config/testing/test-host.ts';
import { testFolder } from '../../core/testing/test-folder.ts';
import { mcpTestHost } from './testing/mcp-test-host.ts';

const KILLS = 100;
const PUBLISHED = fileURLToPath(new URL('../../../../platform/cloud/published/hub/mcps/clock/1.0.0', import.meta.url));

test(`${KILLS} kills while a package installs leave it whole or absent, and lose no entry or credential`, async () => {
  const cloud = await RunningCloud.start();
  onTestFinished(() => cloud.stop());
  const { apiKey } = await cloud.control<{ apiKey: string }>('GET', 'hub-key');
  const env = { VELMOR_HUB_ORIGIN: cloud.origin, SKILL_API_KEY: apiKey };
  const { home, configDir, environment, call, globalEntries } = mcpTestHost();
  const program = join(testFolder(), 'program.mjs');
  const input = fileURLToPath(new URL('./testing/installing-program.ts', import.meta.url));
  await build({
    input,
    platform: 'node',
    external: '@photostructure/sqlite',
    output: { file: program, codeSplitting: false },
  });
  const wholePackage = readJson(PUBLISHED, 'server.json');

  const names = Array.from({ length: KILLS }, (_, round) => `server-${round}`);
  for (const [round, name] of names.entries()) {
    const child = spawn(process.execPath, [program, home, configDir, name], { env });
    // Ends the child also when it never prints or a check fails first.
    onTestFinished(() => void child.kill('SIGKILL'));
    // The delay counts from the first output and is drawn anew, 0 to 39 ms, so the kills land at
    // different steps of the install.
    child.stdout.once('data', () => setTimeout(() => child.kill('SIGKILL'), randomInt(40)));
    // A child that ended by itself would give an exit code and no signal, and fail here.
    expect(await Promise.all([text(child.stderr), once(child, 'close')])).toEqual(['', [null, 'SIGKILL']]);

    const { clock, ...own } = globalEntries();
    expect([undefined, wholePackage]).toContainEqual(clock);
    // After round 2 these are server-0, server-1 and server-2, so the entry of the killed round
    // must be there too.
    expect(Object.keys(own)).toEqual(names.slice(0, round + 1));
  }
  expect(Object.values(environment.storedCredentials())).toEqual(names.map((name) => `secret of ${name}`));

  // Whether the last kill has left such a copy is a matter of chance.
  writeFiles(configDir, { [`zarn.jsonc.${randomUUID()}.tmp`]: '{' });
  await call('mcp:removeGlobal', { name: 'clock' });
  expect(readdirSync(configDir)).toEqual(['zarn.jsonc']);
});
