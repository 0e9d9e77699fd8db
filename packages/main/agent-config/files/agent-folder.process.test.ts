/*
 * Runs `agentFile` on a read-only mount in a process of its own and expects the error code EROFS.
 * The module is bundled first, so that plain Node can load it there.
 */
import { spawnSync } from 'node:child_process';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { build } from 'rolldown';
import { expect, test } from 'vitest';
import { testFolder } from '../../core/testing/test-folder.ts';

/**
 * Tries the mount once in a private namespace, which vanishes with the process. Where `unshare` is
 * absent or forbidden, the status is not 0 and the test is skipped.
 */
const mayMount = spawnSync('unshare', ['-rm', 'mount', '-t', 'tmpfs', 'disk', '/mnt']).status === 0;

test.skipIf(!mayMount)('on a read-only medium, the error says so', async () => {
  const folder = testFolder(['disk/a']);
  const module = join(folder, 'agent-folder.mjs');
  const input = fileURLToPath(new URL('agent-folder.ts', import.meta.url));
  await build({ input, platform: 'node', output: { file: module } });
  const call = `import { agentFile } from ${JSON.stringify(module)};
    try { agentFile(process.argv[1], 'uploads', 'a.png') } catch ({ code }) { console.log(code) }`;
  // `sh` receives the mount folder as $0, Node as $1 and the program text as $2. The final "$0"
  // becomes `process.argv[1]` in that program.
  const script = 'mount -t tmpfs -o ro disk "$0" && "$1" --input-type=module -e "$2" "$0"';
  const words = ['-rm', 'sh', '-c', script, join(folder, 'disk'), process.execPath, call];
  const { stdout, stderr } = spawnSync('unshare', words, { encoding: 'utf8', timeout: 20_000 });
  expect([stdout, stderr]).toEqual(['EROFS\n', '']);
});
