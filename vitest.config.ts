import { availableParallelism } from 'node:os';
import { defineConfig } from 'vitest/config';
import { pageScripts } from './platform/desktop-shell/page-script-plugin.ts';
import { ClosingLine } from './scripts/closing-line.ts';

/** Tests that start processes or a browser: they run after the others and leave half the machine to what they start. */
const processTests = ['**/*.process.test.ts', '**/*.browser.test.ts'];
const outputs = ['**/node_modules/**', '**/dist/**', '**/build/**', '**/build-dev/**'];

export default defineConfig({
  test: {
    silent: 'passed-only',
    reporters: [process.env.CI ? 'dot' : 'default', new ClosingLine()],
    projects: [
      {
        test: {
          name: 'unit',
          include: ['{shared,packages,platform,scripts,tests}/**/*.test.ts'],
          exclude: [...outputs, ...processTests],
        },
      },
      {
        test: {
          name: 'pages',
          environment: 'jsdom',
          include: ['pages/**/*.test.{ts,tsx}'],
          exclude: [...outputs, ...processTests],
        },
      },
      {
        plugins: [pageScripts],
        test: {
          name: 'process',
          include: processTests,
          exclude: outputs,
          sequence: { groupOrder: 1 },
          maxWorkers: Math.max(1, Math.floor(availableParallelism() / 2)),
          testTimeout: 30_000,
          hookTimeout: 30_000,
        },
      },
    ],
  },
});
