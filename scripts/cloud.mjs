// npm run cloud -- --port <port> --data <folder>: the local cloud alone.
import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { build, installPackages, root } from './set-up.mjs';

await installPackages();
await build();
const cloud = spawn(process.execPath, [join(root, 'platform/cloud/build/velmor-cloud'), ...process.argv.slice(2)], {
  stdio: 'inherit',
});
for (const signal of /** @type {const} */ (['SIGINT', 'SIGTERM'])) process.on(signal, () => cloud.kill(signal));
cloud.on('exit', (code) => {
  process.exitCode = code ?? 1;
});
