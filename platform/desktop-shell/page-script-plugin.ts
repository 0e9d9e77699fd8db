import { readFile } from 'node:fs/promises';
import { build, type Plugin } from 'rolldown';

const SUFFIX = '?page-script';
const RAW_SUFFIX = '?raw';

/** Inside a page script, "./file.css?raw" gives the file's text, as it does in the pages. */
const rawTexts: Plugin = {
  name: 'raw-texts',
  async load(id) {
    if (!id.endsWith(RAW_SUFFIX)) return null;
    return { code: await readFile(id.slice(0, -RAW_SUFFIX.length), 'utf8'), moduleType: 'text' };
  },
};

/**
 * For the bundler and the test runner: importing "./file.ts?page-script" gives that module, with all that it imports,
 * as the text of one script. The script leaves the module's exports in the variable `pageScript`.
 */
export const pageScripts = {
  name: 'page-scripts',
  async load(id) {
    if (!id.endsWith(SUFFIX)) return null;
    const { output } = await build({
      input: id.slice(0, -SUFFIX.length),
      platform: 'browser',
      plugins: [rawTexts],
      write: false,
      output: { format: 'iife', name: 'pageScript', minify: true },
    });
    return { code: `export default ${JSON.stringify(output[0].code)};`, moduleType: 'js' };
  },
} satisfies Plugin;
