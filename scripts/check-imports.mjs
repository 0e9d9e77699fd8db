// Checks every import against the layering rules.
import { execFileSync } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { findViolations } from './import-rules.mjs';

/**
 * Matches plain text, not syntax: `from` also covers re-exports, and `import` covers both the bare
 * and the dynamic form.
 */
const IMPORT = /(?:\bfrom\s*|\bimport\s*\(?\s*)['"]([^'"]+)['"]/g;

/**
 * Lists tracked files and new ones that are not ignored. A deleted file stays in git's list until
 * its removal is staged, and reading it would throw.
 */
const files = execFileSync('git', ['ls-files', '-co', '--exclude-standard', '*.ts', '*.tsx', '*.mjs'], {
  encoding: 'utf8',
  maxBuffer: 64 * 1024 * 1024,
})
  .split('\n')
  .filter((file) => file !== '' && existsSync(file));

const violations = findViolations(files.flatMap(importsOf));
for (const violation of violations) console.error(violation);
if (violations.length > 0) process.exit(1);

/** @param {string} file */
function importsOf(file) {
  const text = readFileSync(file, 'utf8');
  return [...text.matchAll(IMPORT)].map(({ 1: specifier = '', index }) => ({
    file,
    line: text.slice(0, index).split('\n').length,
    specifier,
  }));
}
