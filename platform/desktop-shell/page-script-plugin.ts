import { build, type Plugin } from 'rolldown';

const SUFFIX = '?page-script';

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
      moduleTypes: { '.css': 'text' },
      write: false,
      output: { format: 'iife', name: 'pageScript', minify: true },
    });
    return { code: `export default ${JSON.stringify(output[0].code)};`, moduleType: 'js' };
  },
} satisfies Plugin;
