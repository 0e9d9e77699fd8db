// npm run pack [-- --out <folder>]: packs a version that runs without the checkout. The same archive serves a first
// installation and the update feed. `InstallFolder` of the desktop shell describes its layout.
import { execFileSync } from 'node:child_process';
import { createPublicKey } from 'node:crypto';
import { cpSync, mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { parseArgs } from 'node:util';
import { localCloudUpdateKey } from './launch.mjs';
import { build, installPackages, root } from './set-up.mjs';

const target = `${process.platform}-${process.arch}`;

/** Each keeps its path, so that the program finds it as it does in the checkout. */
const CONTENT = [
  ...['main.mjs', 'build', 'dist', 'resouces', 'config', 'assets'].map((name) => `packages/main/${name}`),
  // What stays outside the bundles: see `rolldown.config.ts`.
  ...['package.json', 'LICENSE', 'dist', `prebuilds/${target}`].map(
    (name) => `node_modules/@photostructure/sqlite/${name}`,
  ),
  ...['node-gyp-build', '@vscode/ripgrep', `@vscode/ripgrep-${target}`].map((name) => `node_modules/${name}`),
];

/** It resolves the links first, so that a running version keeps its own files when `current` is switched. */
const LAUNCHER = `#!/bin/sh
exec node "$(dirname "$(readlink -f "$0")")/packages/main/main.mjs" "$@"
`;

if (process.platform !== 'linux' || process.env.NODE_ENV === 'development') {
  console.error('A version can be packed only on Linux, and not with NODE_ENV=development.');
  process.exit(1);
}
const { values } = parseArgs({ options: { out: { type: 'string', default: join(root, 'release') } } });
const { version } = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8'));
const key = updateKey();
await installPackages();
await build();

const staging = mkdtempSync(join(tmpdir(), 'velmor-pack-'));
try {
  const installation = join(staging, 'velmor');
  writeVersion(join(installation, 'versions', version));
  symlinkSync(`versions/${version}`, join(installation, 'current'));
  symlinkSync('current/velmor', join(installation, 'velmor'));

  const archive = resolve(values.out, `velmor-${version}-${target}.tar.gz`);
  mkdirSync(values.out, { recursive: true });
  execFileSync('tar', ['-czf', archive, '--owner=0', '--group=0', '-C', staging, 'velmor'], { stdio: 'inherit' });
  console.log(archive);
} finally {
  rmSync(staging, { recursive: true, force: true });
}

/** @param {string} folder */
function writeVersion(folder) {
  /** @param {string} from @param {string} to */
  const copy = (from, to) => cpSync(join(root, from), join(folder, to), { recursive: true, dereference: true });
  for (const path of CONTENT) copy(path, path);
  copy('platform/zarn', `node_modules/zarn-${target}`);
  const manifest = { name: 'velmor', version, target, private: true, type: 'module' };
  writeFileSync(join(folder, 'package.json'), `${JSON.stringify(manifest, null, 2)}\n`);
  writeFileSync(join(folder, 'velmor'), LAUNCHER, { mode: 0o755 });
  if (key) writeFileSync(join(folder, 'update-key.pem'), key);
}

/** Only ever the public half, also when the setting holds a private key. */
function updateKey() {
  const given = process.env.VELMOR_UPDATE_KEY;
  if (given) return createPublicKey(given).export({ type: 'spki', format: 'pem' });
  const local = localCloudUpdateKey();
  const consequence = local ? 'takes updates only from the local cloud of this machine' : 'installs no updates';
  console.warn(`VELMOR_UPDATE_KEY is not set: this version ${consequence}.`);
  return local;
}
