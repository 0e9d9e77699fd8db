import { isUtf8 } from 'node:buffer';
import { existsSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { basename, dirname, isAbsolute, join } from 'node:path';
import { isFolder } from '@velmor/shared/away-folder';
import * as z from 'zod';
import { cutEnd } from '../../cut-text.ts';
import { locate, permitFile, permitSearch, readDenials } from '../../permissions/permits.ts';
import type { Place } from '../../permissions/places.ts';
import type { RunScope } from '../../run-scope.ts';
import { runProgram } from '../program.ts';
import { defineTool } from '../tool.ts';
import { firstBytesOf, shortPath, statsOfPlainFile } from './file-content.ts';

const SEARCH_TIMEOUT_MS = 60_000;
const MAX_RESULTS = 200;
const MAX_LISTED = 1000;
const MAX_MATCH_CHARACTERS = 300;
const ENCODING_SAMPLE_BYTES = 1024 * 1024;
const MAX_COMPLAINT_CHARACTERS = 2000;

/** The search program's exit code when something went wrong; 1 only means that nothing was found. */
const SEARCH_TROUBLE = 2;

// Their inputs are strict: a folder passed under another name would go unnoticed, and the wrong one be searched.

export const globTool = defineTool({
  name: 'glob',
  permission: 'glob',
  concurrent: true,
  description:
    'Finds files by name, for example "*.md" (at any depth) or "src/**/*.{ts,tsx}". ' +
    'Does not look into .git, node_modules or folders that git ignores, unless cwd is one.',
  input: z.strictObject({
    pattern: z.string().min(1).describe('Relative to cwd, or absolute'),
    cwd: z.string().optional().describe('The folder to search, the working folder by default'),
  }),
  async run({ pattern, cwd }, scope, call) {
    call.showTitle(pattern);
    const { folder, glob } = splitPattern(scope, pattern, cwd);
    const place = await permitSearch(scope, 'glob', pattern, folder);
    const files = await search(scope, place.real, ['--files', ...globOf(glob)], '.');
    const paths = files.map((file) => shortPath(scope, join(place.path, file)));
    return { output: listOf(paths.sort(), MAX_RESULTS, 'No file matches.') };
  },
});

export const grepTool = defineTool({
  name: 'grep',
  permission: 'grep',
  concurrent: true,
  description:
    'Searches the contents of files and returns "path:line:text" for each match. ' +
    'Leaves out binary files, UTF-16 without a byte order mark, .git, node_modules and what git ignores.',
  input: z.strictObject({
    pattern: z.string().min(1).describe('A regular expression without look-around; begin it with (?i) to ignore case'),
    cwd: z.string().optional().describe('The folder or the file to search, the working folder by default'),
    include: z.string().optional().describe('Only files whose name matches, for example "*.{ts,tsx}"'),
  }),
  async run({ pattern, cwd, include }, scope, call) {
    call.showTitle(pattern);
    const files = include ? splitPattern(scope, include, cwd) : undefined;
    const place = await permitSearch(scope, 'grep', pattern, files?.folder ?? cwd);
    const inFolder = isFolder(place.real);
    if (!inFolder) statsOfPlainFile(place);
    const isDenied = readDenials(scope);
    if (!inFolder && isDenied(place)) throw new Error(`The permission rules deny "read" for: ${place.path}`);
    // Longer than what is shown, so that a secret is blanked before the line is cut.
    const form = ['--with-filename', '--line-number', '--null', '--max-columns=2000', '--max-columns-preview'];
    const args = [...form, ...globOf(files?.glob), '--regexp', pattern];
    const [folder, target] = inFolder ? [place.real, '.'] : [dirname(place.real), `./${basename(place.real)}`];
    // A file can have many matches.
    const verdicts = new Map<string, boolean>();
    const isReadable = (line: string) => {
      if (!inFolder) return true;
      if (!line.includes('\0')) return false;
      const file = fileOf(line);
      const verdict = verdicts.get(file) ?? !isDenied(locate(scope, join(place.path, file)));
      verdicts.set(file, verdict);
      return verdict;
    };
    const lines = await search(scope, folder, args, target, isReadable);
    // An ASCII pattern also matches in GBK files. Any other pattern needs a second pass that decodes them.
    if (/\P{ASCII}|\\p|\\x\{|\\u/u.test(pattern)) {
      const decoded = await search(scope, folder, ['--encoding=gb18030', ...args], target, isReadable);
      lines.push(...(await newInOtherEncodings(folder, decoded, lines)));
    }
    const matches = lines.map((line) => {
      const [file = '', match = ''] = line.split('\0');
      const path = shortPath(scope, inFolder ? join(place.path, file) : place.path);
      return `${path}:${cutEnd(scope.withoutSecrets(match), MAX_MATCH_CHARACTERS)}`;
    });
    return { output: listOf(matches, MAX_RESULTS, 'No match.') };
  },
});

export const listTool = defineTool({
  name: 'list',
  permission: 'list',
  concurrent: true,
  description: 'Lists what lies directly in a folder. The names of folders end with "/".',
  input: z.object({ path: z.string().optional().describe('The working folder by default') }),
  async run({ path = '.' }, scope, call) {
    call.showPath(path);
    const place = await permitFile(scope, 'list', path);
    return { output: listOf(await namesIn(place), MAX_LISTED, 'The folder is empty.') };
  },
});

async function namesIn({ path, real }: Place): Promise<string[]> {
  if (!isFolder(real))
    throw new Error(existsSync(real) ? `${path} is not a folder` : `The folder does not exist: ${path}`);
  const entries = await readdir(real, { withFileTypes: true });
  return entries.map((entry) => (entry.isDirectory() ? `${entry.name}/` : entry.name)).sort();
}

/** The search program matches only below its folder, so the start of a pattern that leads elsewhere becomes the folder. */
function splitPattern(scope: RunScope, pattern: string, cwd = '.'): { folder: string; glob: string } {
  const whole = pattern.startsWith('../') ? `${locate(scope, cwd).path}/${pattern}` : pattern;
  if (!isAbsolute(whole) && !whole.startsWith('~/')) return { folder: cwd, glob: pattern };
  let end = whole.indexOf('/');
  for (let next = whole.indexOf('/', end + 1); next >= 0; next = whole.indexOf('/', next + 1)) {
    // Brackets in the name of an existing folder, as in "[2024] Reports", are no wildcard.
    if (/[*?[{]/.test(whole.slice(end, next)) && !isFolder(locate(scope, whole.slice(0, next)).real)) break;
    end = next;
  }
  return { folder: whole.slice(0, end + 1), glob: whole.slice(end) };
}

function fileOf(line: string): string {
  return line.split('\0', 1)[0] ?? '';
}

/** Leaves out matches that are known, and those in UTF-8 files: read as GBK, such files match only by accident. */
async function newInOtherEncodings(folder: string, matches: string[], known: string[]): Promise<string[]> {
  const positionOf = (line: string) => line.slice(0, line.indexOf(':', line.indexOf('\0')));
  const positions = new Set(known.map(positionOf));
  const fresh = matches.filter((line) => line.includes('\0') && !positions.has(positionOf(line)));
  const others = new Set<string>();
  for (const file of new Set(fresh.map(fileOf))) {
    // A file that has gone since the search has no match to show.
    const sample = await firstBytesOf(join(folder, file), ENCODING_SAMPLE_BYTES).catch(() => Buffer.alloc(0));
    const end = sample.length < ENCODING_SAMPLE_BYTES ? sample.length : sample.lastIndexOf('\n') + 1;
    if (!isUtf8(sample.subarray(0, end))) others.add(file);
  }
  return fresh.filter((line) => others.has(fileOf(line)));
}

/** Names from a Mac often have another Unicode form, so the search is for both. */
function globOf(pattern: string | undefined): string[] {
  const plain = pattern?.replace(/^\.\//, '');
  return plain
    ? [...new Set([plain, plain.normalize(), plain.normalize('NFD')])].flatMap((form) => ['--glob', form])
    : [];
}

/** The lines that the search program prints, until there are more than will be shown. It follows no links. */
async function search(
  scope: RunScope,
  folder: string,
  args: string[],
  target: string,
  keep: (line: string) => boolean = () => true,
): Promise<string[]> {
  // Loading it looks for the program, and a missing one is no reason for the server not to start.
  const { rgPath } = await import('@vscode/ripgrep');
  const printed = { stdout: '', stderr: '' };
  const lines: string[] = [];
  const end = await runProgram(scope, {
    file: rgPath,
    args: ['--no-config', '--no-messages', '--hidden', ...args, '--glob=!.git', '--glob=!node_modules', target],
    cwd: folder,
    timeoutMs: SEARCH_TIMEOUT_MS,
    onOutput: (text, stream) => {
      if (lines.length > MAX_RESULTS) return 'enough';
      printed[stream] += text;
      const complete = printed.stdout.split('\n');
      printed.stdout = complete.pop() ?? '';
      lines.push(...complete.filter(keep));
      return undefined;
    },
  });
  scope.signal.throwIfAborted();
  if (end === 'timeout') throw new Error('The search timed out; search a smaller folder');
  if (typeof end === 'object' && lines.length === 0) {
    // Files that cannot be opened count as trouble too, but only a bad pattern is complained about.
    const complaint = cutEnd(printed.stderr.trim(), MAX_COMPLAINT_CHARACTERS);
    if (end.code === SEARCH_TROUBLE && complaint) throw new Error(complaint);
    if (end.code === null || end.code > SEARCH_TROUBLE)
      throw new Error(complaint || 'The search was ended by the system');
  }
  return lines;
}

function listOf(lines: string[], most: number, whenEmpty: string): string {
  if (lines.length <= most) return lines.join('\n') || whenEmpty;
  return `${lines.slice(0, most).join('\n')}\n\n[There are more than these ${most}. Narrow it down.]`;
}
