import { availableParallelism } from 'node:os';
import { fileURLToPath } from 'node:url';
import { defineConfig } from 'vitest/config';
import { pageScripts } from './platform/desktop-shell/page-script-plugin.ts';
import { ClosingLine } from './scripts/closing-line.ts';
import { waitLimit } from './shared/testing/until.ts';

/** Tests that start processes or a browser: they run after the others and leave half the machine to what they start. */
const processTests = ['**/*.process.test.ts', '**/*.browser.test.ts'];
const outputs = ['**/node_modules/**', '**/dist/**', '**/build/**', '**/build-dev/**'];

/** A project's own number of workers would win over the one on the command line. */
const workersAreGiven = process.argv.some((argument) => argument.startsWith('--maxWorkers'));

const setupFile = (path: string) => fileURLToPath(new URL(path, import.meta.url));

/** Time limits only end a test that hangs. They leave room for a machine that is several times overloaded. */
const limits = (testMs: number, waitMs: number) => ({
  testTimeout: testMs,
  hookTimeout: testMs,
  expect: { poll: { timeout: waitLimit(waitMs) } },
  setupFiles: [setupFile('shared/testing/patient-waits.ts'), setupFile('shared/testing/own-environment.ts')],
});

const shortTests = limits(90_000, 20_000);

export default defineConfig({
  test: {
    silent: 'passed-only',
    reporters: [process.env.CI ? 'dot' : 'default', new ClosingLine()],
    projects: [
      {
        plugins: [pageScripts],
        test: {
          name: 'unit',
          include: ['{shared,packages,platform,scripts,tests}/**/*.test.ts'],
          exclude: [...outputs, ...processTests],
          ...shortTests,
        },
      },
      {
        test: {
          name: 'pages',
          environment: 'jsdom',
          include: ['pages/**/*.test.{ts,tsx}'],
          exclude: [...outputs, ...processTests],
          ...shortTests,
          setupFiles: [
            ...shortTests.setupFiles,
            setupFile('pages/shell/testing/patient-queries.ts'),
            setupFile('pages/shell/testing/finished-rendering.ts'),
          ],
        },
      },
      {
        plugins: [pageScripts],
        test: {
          name: 'process',
          include: processTests,
          exclude: outputs,
          globalSetup: setupFile('scripts/build-for-tests.mjs'),
          sequence: { groupOrder: 1 },
          ...(!workersAreGiven && { maxWorkers: Math.max(1, Math.floor(availableParallelism() / 2)) }),
          ...limits(900_000, 100_000),
        },
      },
    ],
  },
});
