import { join } from 'node:path';
import { chromiumFlags, root } from './set-up.mjs';

/**
 * Loads a TypeScript file that drives the program like a test. Call `setUp` first, which installs Vite on a fresh clone.
 * @param {string} file Relative to the repository's root.
 * @returns {Promise<unknown>} The exports of the file.
 */
export async function importTestCode(file) {
  process.env.VELMOR_CHROMIUM_FLAGS = chromiumFlags();
  const { runnerImport } = await import('vite');
  const { module } = await runnerImport(join(root, file), {
    root,
    environments: { inline: { resolve: { noExternal: [/^@velmor\//] } } },
  });
  return module;
}
