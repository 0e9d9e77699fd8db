/*
 * Runs real programs through checkZarnCli and lets resolveZarnCliPath search a made-up folder
 * tree. The first test reaches the app's own program through a host action, the second puts small
 * scripts in its place, and the third looks only at paths, so it can play a Windows machine on
 * another platform.
 */
import { chmodSync, existsSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { testFolder } from '../../core/testing/test-folder.ts';
import { APP_FOLDER, readJson, testHost, testLog, writeFiles } from '../testing/test-host.ts';
import { checkZarnCli, resolveZarnCliPath } from './zarn-cli-path.ts';

test("the app's own agent program prints its version", async () => {
  const { version } = readJson(APP_FOLDER, '..', '..', 'platform', 'zarn', 'package.json');
  expect((await testHost().call('work:checkZarnCli')).data).toEqual({ installed: true, version });
});

test.each([
  ['echo " 1.2.3 "', { installed: true, version: '1.2.3' }],
  ['echo 1.2.3; exit 1', { installed: false, version: null }],
  ['trap "" TERM; exec sleep 600', { installed: false, version: null }],
])('a program that runs `%s` is started without a shell reading its path', async (script, answer) => {
  // A shell given this name would run touch and leave a file in the working folder. Of the
  // scripts, the second prints a version but fails by its exit code, and the third ignores
  // SIGTERM, so it takes SIGKILL to end it.
  const name = 'a; touch pwned $(x)';
  const command = join(writeFiles(testFolder(), { [name]: `#!/bin/sh\n${script}\n` }), name);
  chmodSync(command, 0o755);
  expect(await checkZarnCli({ command, args: [] }, { PATH: process.env.PATH })).toEqual(answer);
  expect(existsSync('pwned')).toBe(false);
});

test('the search goes from the app over the global folders and the version manager to the bare name', () => {
  const inOrder = [
    'a/b/node_modules/zarn-windows-arm64/bin/zarn.exe',
    'node_modules/zarn-windows-arm64/bin/zarn.exe',
    'home/.zarn/bin/zarn.exe',
    'roaming/npm/zarn-ai.cmd',
    'roaming/nvm/v20/zarn-ai.exe',
    'a/b/node_modules/.bin/zarn-ai.cmd',
  ];
  const root = writeFiles(testFolder(), Object.fromEntries(inOrder.map((name) => [name, ''])));
  const paths = { app: join(root, 'a', 'b'), home: join(root, 'home'), userData: '', executable: '' };
  const machine = { platform: 'win32', arch: 'arm64', env: { APPDATA: join(root, 'roaming') } } as const;
  const found = () => resolveZarnCliPath({ packaged: false, version: '1', paths }, testLog(), machine).command;
  // Each round expects the best candidate left and then deletes it, so that the next must be
  // found. After the sixth, only the bare name remains.
  for (const name of inOrder) {
    expect(found()).toBe(join(root, name));
    rmSync(join(root, name));
  }
  expect(found()).toBe('zarn.exe');
});
