/*
 * Gives the model three ways to look around: by file name, by content and by folder. The first two
 * ask for permission, run ripgrep in the permitted place and share the code that starts it and
 * collects its lines; the third reads the folder directly. All three end in the same step, which
 * cuts a long list and says so, or states that there was nothing.
 */
import { existsSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import * as z from 'zod';
import { isFolder } from '../../files/confinement.ts';
import { cutEnd } from '../cut-text.ts';
import { permitFile, permitSearch } from '../permissions/permits.ts';
import type { Place } from '../permissions/places.ts';
import type { RunScope } from '../run-scope.ts';
import { shortPath, statsOfPlainFile } from './file-content.ts';
import { runProgram } from './program.ts';
import { defineTool } from './tool.ts';

const SEARCH_TIMEOUT_MS = 60_000;
const MAX_RESULTS = 200;
const MAX_LISTED = 1000;
const MAX_MATCH_CHARACTERS = 300;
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
    pattern: z.string().min(1).describe('Relative to cwd'),
    cwd: z.string().optional().describe('The folder to search, the working folder by default'),
  }),
  async run({ pattern, cwd }, scope, call) {
    call.showTitle(pattern);
    const place = await permitSearch(scope, 'glob', pattern, cwd);
    // The program runs in the real folder, but its results are joined to place.path for display.
    const files = await search(scope, place.real, ['--files', ...globOf(pattern)], '.');
    const paths = files.map((file) => shortPath(scope, join(place.path, file)));
    // Sorts only what the search returned. When that was cut short, the 200 shown need not be the
    // first 200 of all matches.
    return { output: listOf(paths.sort(), MAX_RESULTS, 'No file matches.') };
  },
});

export const grepTool = defineTool({
  name: 'grep',
  permission: 'grep',
  concurrent: true,
  description:
    'Searches the contents of files and returns "path:line:text" for each match. ' +
    'Leaves out binary files, .git, node_modules and what git ignores.',
  input: z.strictObject({
    pattern: z.string().min(1).describe('A regular expression without look-around; begin it with (?i) to ignore case'),
    cwd: z.string().optional().describe('The folder or the file to search, the working folder by default'),
    include: z.string().optional().describe('Only files whose name matches, for example "*.{ts,tsx}"'),
  }),
  async run({ pattern, cwd, include }, scope, call) {
    call.showTitle(pattern);
    const place = await permitSearch(scope, 'grep', pattern, cwd);
    const inFolder = isFolder(place.real);
    if (!inFolder) statsOfPlainFile(place);
    // Longer than what is shown, so that a secret is blanked before the line is cut.
    const form = ['--with-filename', '--line-number', '--null', '--max-columns=2000', '--max-columns-preview'];
    // With --regexp before it, a pattern that starts with a dash is still taken as a pattern, not
    // as an option.
    const args = [...form, ...globOf(include), '--regexp', pattern];
    // A single file is searched from its own folder: /w/src/-a.ts becomes the folder /w/src and
    // the target ./-a.ts, where the ./ keeps the name from being read as an option.
    const [folder, target] = inFolder ? [place.real, '.'] : [dirname(place.real), `./${basename(place.real)}`];
    const matches = (await search(scope, folder, args, target)).map((line) => {
      // Because of --null, a zero character and not a colon follows the file name, so a name with
      // a colon in it still splits correctly: "a:b.ts", then "12:text".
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
  // isFolder is false both for a missing path and for a file, so existsSync picks the message that
  // fits.
  if (!isFolder(real))
    throw new Error(existsSync(real) ? `${path} is not a folder` : `The folder does not exist: ${path}`);
  const entries = await readdir(real, { withFileTypes: true });
  // A link to a folder is not a directory entry by this test, so it is listed without the slash.
  return entries.map((entry) => (entry.isDirectory() ? `${entry.name}/` : entry.name)).sort();
}

function globOf(pattern: string | undefined): string[] {
  return pattern ? ['--glob', pattern.replace(/^\.\//, '')] : [];
}

/** The lines that the search program prints, until there are more than will be shown. It follows no links. */
async function search(scope: RunScope, folder: string, args: string[], target: string): Promise<string[]> {
  // Loading it looks for the program, and a missing one is no reason for the server not to start.
  const { rgPath } = await import('@vscode/ripgrep');
  const printed = { stdout: '', stderr: '' };
  // What follows the last line break is empty or an unfinished line, so it is dropped: "a\nb\nc"
  // gives a and b.
  const lines = () => printed.stdout.split('\n').slice(0, -1);
  const end = await runProgram(scope, {
    file: rgPath,
    args: ['--no-config', '--no-messages', '--hidden', ...args, '--glob=!.git', '--glob=!node_modules', target],
    cwd: folder,
    timeoutMs: SEARCH_TIMEOUT_MS,
    onOutput: (text, stream) => {
      // Tested before the new text is added: the chunk that passes the limit is kept, and the next
      // one ends the program. At least 201 lines then remain, by which listOf knows that there are
      // more.
      if (lines().length > MAX_RESULTS) return 'enough';
      printed[stream] += text;
      return undefined;
    },
  });
  // runProgram resolves after an abort instead of rejecting. Without this line, the part printed
  // so far would pass for the whole result.
  scope.signal.throwIfAborted();
  if (end === 'timeout') throw new Error('The search timed out; search a smaller folder');
  // Files that cannot be opened count as trouble too, but only a bad pattern is complained about.
  if (typeof end === 'object' && end.code === SEARCH_TROUBLE && printed.stdout === '' && printed.stderr !== '') {
    throw new Error(cutEnd(printed.stderr.trim(), MAX_COMPLAINT_CHARACTERS));
  }
  return lines();
}

function listOf(lines: string[], most: number, whenEmpty: string): string {
  // Exactly as many lines as allowed are shown without the note; it takes one more to bring it.
  if (lines.length <= most) return lines.join('\n') || whenEmpty;
  return `${lines.slice(0, most).join('\n')}\n\n[There are more than these ${most}. Narrow it down.]`;
}
