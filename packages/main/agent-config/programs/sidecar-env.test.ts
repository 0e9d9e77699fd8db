/*
 * Checks the PATH that inheritedEnvironment gives to the agent's programs. One test lets a real
 * shell look up Python and Node.js in a made-up home folder, the other inspects the PATH entries
 * themselves.
 */
import { execFileSync } from 'node:child_process';
import { chmodSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { testFolder } from '../../core/testing/test-folder.ts';
import { inheritedEnvironment } from './sidecar-env.ts';

const PROGRAMS = [
  'project/.venv/bin/python3',
  '.local/bin/python3',
  '.nvm/versions/node/v20.1.0/bin/node',
  '.nvm/versions/node/v22.14.0/bin/node',
];

afterEach(() => vi.unstubAllEnvs());

// The numbers are places in PROGRAMS. The desktop's bare PATH gets the usual home folders added,
// which leads to 1 and 3; v20.1.0 is not among those, so only a shell's own PATH leads to it.
test.each([
  ['a shell', ['project/.venv/bin', '.nvm/versions/node/v20.1.0/bin'], [0, 2]],
  ['a shell with a profile', ['project/.venv/bin', '.nvm/versions/node/v22.14.0/bin', '.local/bin'], [0, 3]],
  ['the desktop', [], [1, 3]],
])("started from %s, the agent finds the user's own Python and Node.js", (_, inHome, expected) => {
  const home = testFolder(PROGRAMS);
  for (const program of PROGRAMS) chmodSync(join(home, program), 0o755);
  vi.stubEnv('HOME', home);
  vi.stubEnv('PATH', [...inHome.map((folder) => join(home, folder)), '/usr/local/bin', '/usr/bin', '/bin'].join(':'));
  const found = execFileSync('/bin/sh', ['-c', 'command -v python3; command -v node'], { env: inheritedEnvironment() });
  expect(found.toString().trim().split('\n')).toEqual(expected.map((index) => join(home, PROGRAMS[index] ?? '')));
});

test.each(['', ':/usr/bin::/bin:'])('the working folder is never searched, with the PATH %j', (path) => {
  vi.stubEnv('PATH', path);
  const folders = inheritedEnvironment().PATH?.split(':');
  // With an empty PATH, the added folders alone supply this one.
  expect(folders).toContain('/usr/bin');
  expect(folders).not.toContain('');
});
