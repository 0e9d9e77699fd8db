// Holds the house in order: says which folder may import which, and names every import that breaks the rule.
import { execFileSync } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { dirname, join, normalize } from 'node:path';

/**
 * Folder → the folders it may import. The longest matching folder decides; every folder may import itself.
 * @type {Record<string, string[]>}
 */
const MAY_IMPORT = {
  shared: [],
  'packages/main': ['shared', 'platform/desktop-shell'],
  'platform/desktop-shell': ['shared'],
  'platform/agent-server': ['shared'],
  'platform/cloud': ['shared'],
  scripts: ['shared', 'packages', 'platform'],
  tests: ['shared', 'packages', 'platform', 'scripts'],
  'pages/shell/base': ['shared', 'pages/shell/catalogues'],
  'pages/shell/catalogues': [],
  'pages/shell/kit': ['shared', 'pages/shell/base'],
  'pages/shell/state': ['shared', 'pages/shell/base', 'pages/shell/kit'],
  'pages/shell/app': ['shared', 'pages'],
  pages: ['shared', 'pages/shell/base', 'pages/shell/kit', 'pages/shell/state'],
};

/** @type {Record<string, string>} */
const PACKAGES = {
  '@velmor/shared': 'shared',
  '@velmor/main': 'packages/main',
  '@velmor/desktop-shell': 'platform/desktop-shell',
  '@velmor/agent-server': 'platform/agent-server',
  '@velmor/cloud': 'platform/cloud',
};

const IMPORT = /(?:\bfrom\s*|\bimport\s*\(?\s*)['"]([^'"]+)['"]/g;

/** @param {string} path */
const within = (path, /** @type {string} */ folder) => path === folder || path.startsWith(`${folder}/`);

/** @param {string} path */
function roomOf(path) {
  const rooms = Object.keys(MAY_IMPORT).filter((folder) => within(path, folder));
  return rooms.sort((a, b) => b.length - a.length)[0];
}

/** @param {string} file @param {string} specifier */
function targetOf(file, specifier) {
  if (specifier.startsWith('.')) return normalize(join(dirname(file), specifier));
  const name = Object.keys(PACKAGES).find((known) => within(specifier, known));
  return name ? specifier.replace(name, /** @type {string} */ (PACKAGES[name])) : undefined;
}

const files = execFileSync('git', ['ls-files', '-co', '--exclude-standard', '*.ts', '*.tsx', '*.mjs'], {
  encoding: 'utf8',
  maxBuffer: 64 * 1024 * 1024,
})
  .split('\n')
  .filter((file) => file !== '' && existsSync(file));

let broken = 0;
for (const file of files) {
  const room = roomOf(file);
  // Tests drive the program from outside, so they may reach for any part that they start.
  if (room === undefined || /\.(test|bench)\.tsx?$/.test(file)) continue;
  const allowed = [room, .../** @type {string[]} */ (MAY_IMPORT[room])];
  const text = readFileSync(file, 'utf8');
  for (const match of text.matchAll(IMPORT)) {
    const target = targetOf(file, /** @type {string} */ (match[1]));
    if (target === undefined || allowed.some((folder) => within(target, folder))) continue;
    broken += 1;
    const line = text.slice(0, match.index).split('\n').length;
    console.error(`${file}:${line} may not import ${target} (allowed from ${room}: ${allowed.join(', ')})`);
  }
}
if (broken > 0) process.exit(1);
