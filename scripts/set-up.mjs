// Brings a fresh machine to the point where the program can start: packages, system programs, build.
// Each step leaves a stamp and is skipped while the stamp says that nothing changed. Only built-in modules here: on a
// fresh clone nothing else is there.
import { execFileSync, spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import {
  accessSync,
  constants,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { delimiter, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { oneAtATime } from './one-at-a-time.mjs';

export const root = fileURLToPath(new URL('..', import.meta.url)).replace(/\/$/, '');

const STAMPS = join(root, 'node_modules/.velmor');

/** The Debian packages that the program needs, and how to find out whether each is installed. */
const SYSTEM_PACKAGES = [
  { name: 'chromium', present: () => findChromium() !== undefined, required: true },
  {
    name: 'fonts-noto-cjk',
    present: () =>
      ['/usr/share/fonts/opentype/noto', '/usr/share/fonts/noto-cjk', '/usr/share/fonts/google-noto-cjk'].some(
        existsSync,
      ),
  },
  {
    name: 'fonts-noto-color-emoji',
    // Other fonts lie in the same folders.
    present: () =>
      ['/usr/share/fonts/truetype/noto/NotoColorEmoji.ttf', '/usr/share/fonts/noto/NotoColorEmoji.ttf'].some(
        existsSync,
      ),
  },
  { name: 'xvfb', present: () => onPath('Xvfb') !== undefined, testsOnly: true },
  { name: 'openbox', present: () => onPath('openbox') !== undefined, testsOnly: true },
  { name: 'xdotool', present: () => onPath('xdotool') !== undefined, testsOnly: true },
  { name: 'x11-utils', present: () => onPath('xprop') !== undefined, testsOnly: true },
  { name: 'dbus-daemon', present: () => onPath('dbus-daemon') !== undefined, testsOnly: true },
  { name: 'git', present: () => onPath('git') !== undefined },
  { name: 'procps', present: () => onPath('ps') !== undefined, required: true },
  { name: 'libglib2.0-bin', present: () => onPath('gio') !== undefined },
  { name: 'xdg-utils', present: () => onPath('xdg-open') !== undefined },
];

/** The sources of the build. Tests and the build's own output are left out, so that they never cause a new build. */
const SOURCES = ['shared', 'packages/main', 'platform', 'pages', 'package-lock.json', 'rolldown.config.ts'];
const NOT_SOURCES =
  /(^|\/)(node_modules|dist|build|build-dev|bin|halden-server(\.map)?|velmor-artifacts|velmor-board|resouces\/browser)$|\.(test|bench)\.tsx?$|(^|\/)README\.md$/;
/** A test runner has a mode of its own, but tests what users get. */
const mode = () => (process.env.NODE_ENV === 'development' ? 'development' : 'production');
const outputs = () => [
  'packages/main/dist/index.html',
  `packages/main/${mode() === 'development' ? 'build-dev' : 'build'}/host.js`,
  'packages/main/resouces/halden-server',
  'packages/main/resouces/velmor-artifacts/velmor-artifacts-mcp',
  'packages/main/resouces/velmor-board/velmor-board-mcp',
  'packages/main/resouces/browser/velmor-browser-mcp',
  'platform/zarn/bin/zarn',
  'platform/cloud/build/velmor-cloud',
];

/** @param {{ forTests?: boolean }} [options] */
export async function setUp({ forTests = false } = {}) {
  await installPackages();
  installSystemPackages(forTests);
  await build();
}

export async function installPackages() {
  const key = digest([readFileSync(join(root, 'package-lock.json')), process.versions.modules]);
  await unlessStamped('packages', key, () => {
    console.log('Installing packages (once, about half a minute) …');
    run(
      'npm',
      ['ci', '--no-audit', '--no-fund', '--loglevel=error'],
      'Packages could not be installed. Is the network there?',
    );
  });
}

/** @param {boolean} forTests */
export function installSystemPackages(forTests) {
  const missing = SYSTEM_PACKAGES.filter((each) => (forTests || !each.testsOnly) && !each.present());
  if (missing.length === 0) return;
  const names = missing.map((each) => each.name);
  if (process.getuid?.() === 0 && onPath('apt-get')) {
    console.log(`Installing ${names.join(', ')} …`);
    const environment = { DEBIAN_FRONTEND: 'noninteractive' };
    const failure = `Could not install ${names.join(', ')}. Is the network there?`;
    run('apt-get', ['update', '-qq'], failure, environment);
    run('apt-get', ['install', '-y', '-qq', '--no-install-recommends', ...names], failure, environment);
    return;
  }
  const command = `sudo apt-get install ${names.join(' ')}`;
  if (missing.some((each) => each.required || (forTests && each.testsOnly))) {
    fail(
      `Missing: ${names.join(', ')}. Install with:\n  ${command}\nA Chromium elsewhere can be named in VELMOR_CHROMIUM.`,
    );
  }
  console.warn(`Velmor works better with ${names.join(', ')}: ${command}`);
}

export async function build() {
  const sources = sourceFiles().flatMap((file) => [file, readFileSync(join(root, file))]);
  const key = digest([mode(), ...sources]);
  const programs = join(root, 'node_modules/.bin');
  const build = async () => {
    console.log('Building …');
    const results = await Promise.all([
      quietly(join(programs, 'rolldown'), ['-c', 'rolldown.config.ts']),
      quietly(join(programs, 'vite'), ['build', 'pages', '--logLevel', 'warn']),
    ]);
    const failed = results.filter((each) => each.code !== 0);
    if (failed.length > 0) fail(`The build failed.\n${failed.map((each) => each.output).join('\n')}`);
  };
  await unlessStamped('build', key, build, outputs());
}

/** For whoever writes into the outputs of the build: the next `build` does it anew. */
export function forgetBuild() {
  rmSync(join(STAMPS, 'build'), { force: true });
}

/** The browser that draws the windows: the one named in the settings, else the first on the PATH. */
export function findChromium() {
  if (process.env.VELMOR_CHROMIUM)
    return existsSync(process.env.VELMOR_CHROMIUM) ? process.env.VELMOR_CHROMIUM : undefined;
  return ['chromium', 'chromium-browser', 'google-chrome-stable', 'google-chrome'].map(onPath).find(Boolean);
}

/** Chromium refuses to run as root with its sandbox, so root, and only root, gives it up. */
export function chromiumFlags() {
  const flags = process.env.VELMOR_CHROMIUM_FLAGS ?? '';
  if (process.getuid?.() !== 0 || flags.includes('--no-sandbox')) return flags;
  return `${flags} --no-sandbox`.trim();
}

/** @param {string} program */
function onPath(program) {
  for (const folder of (process.env.PATH ?? '').split(delimiter)) {
    const path = join(folder, program);
    try {
      accessSync(path, constants.X_OK);
      return path;
    } catch {
      // Not in this folder: the next one may have it.
    }
  }
  return undefined;
}

function sourceFiles() {
  /** @type {string[]} */
  const files = [];
  /** @param {string} path */
  const visit = (path) => {
    for (const entry of readdirSync(join(root, path), { withFileTypes: true })) {
      const child = `${path}/${entry.name}`;
      if (NOT_SOURCES.test(child)) continue;
      if (entry.isDirectory()) visit(child);
      else if (entry.isFile()) files.push(child);
    }
  };
  for (const source of SOURCES) {
    if (/\.\w+$/.test(source)) files.push(source);
    else visit(source);
  }
  return files.sort();
}

/** @param {(string | Buffer | undefined)[]} parts */
function digest(parts) {
  const hash = createHash('sha256');
  for (const part of parts) hash.update(part ?? '').update('\0');
  return hash.digest('hex');
}

/**
 * Does a step whose key has changed or whose output is missing.
 * @param {string} step @param {string} key @param {() => void | Promise<void>} work @param {string[]} [outputs]
 */
async function unlessStamped(step, key, work, outputs = []) {
  const stamp = join(STAMPS, step);
  const isDone = () =>
    [stamp, ...outputs.map((file) => join(root, file))].every(existsSync) && readFileSync(stamp, 'utf8') === key;
  if (isDone()) return;
  await oneAtATime(`velmor-${step}-${digest([root])}`, async () => {
    // Another command may have done it in the meantime.
    if (isDone()) return;
    await work();
    mkdirSync(STAMPS, { recursive: true });
    writeFileSync(stamp, key);
  });
}

/** @param {string} command @param {string[]} parameters @param {string} failure @param {Record<string, string>} [environment] */
function run(command, parameters, failure, environment = {}) {
  try {
    execFileSync(command, parameters, {
      cwd: root,
      stdio: ['ignore', 'ignore', 'inherit'],
      env: { ...process.env, ...environment },
    });
  } catch {
    fail(failure);
  }
}

/** @param {string} command @param {string[]} parameters @returns {Promise<{ code: number | null, output: string }>} */
function quietly(command, parameters) {
  return new Promise((resolve) => {
    const env = { ...process.env, NODE_ENV: mode() };
    const child = spawn(command, parameters, { cwd: root, env, stdio: ['ignore', 'pipe', 'pipe'] });
    let output = '';
    child.stdout.on('data', (text) => (output += text));
    child.stderr.on('data', (text) => (output += text));
    child.on('error', (error) => resolve({ code: 1, output: error.message }));
    child.on('close', (code) => resolve({ code, output }));
  });
}

/** @param {string} message @returns {never} */
function fail(message) {
  console.error(message);
  process.exit(1);
}
