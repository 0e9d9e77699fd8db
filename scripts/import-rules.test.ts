/*
 * Feeds invented paths to the layering rules and compares the violations that come back. The rules
 * look at strings alone, so none of the named files has to exist. Single imports cover the layer
 * rules, while a cycle shows only across two imports.
 */
import { expect, it } from 'vitest';
import { findViolations } from './import-rules.mjs';

const check = (...imports: [file: string, specifier: string][]) =>
  findViolations(imports.map(([file, specifier]) => ({ file, line: 1, specifier })));

// The list must hold exactly one entry, so a case may break only one rule. In the second,
// `../storage/b.ts` resolves to `core/storage`, which ranks 1 against 0 for `core/base`.
it.each([
  ['packages/main/core/windows/a.ts', '../../agent-config/files/b.ts', 'agent-config/files comes after core/windows'],
  ['packages/main/core/base/a.ts', '../storage/b.ts', 'core/storage comes after core/base'],
  ['packages/main/core/base/a.ts', '../register.ts', 'core comes after core/base'],
  ['packages/main/tools/register.ts', '../app-context.ts', 'the top level comes after tools'],
  ['packages/main/tools/extras/a.ts', '../hub/b.ts', 'packages/main/tools/extras is missing from HOST_ORDER'],
  ['pages/app/a.tsx', '../extras/b.tsx', 'pages/extras is missing from PAGE_ORDER'],
  ['packages/main/core/base/a.ts', '@velmor/shared/testing/until', 'only tests may use test code'],
  ['pages/conversation/list/a.tsx', '../../session/composer/b.tsx', 'session comes after conversation'],
  ['pages/session/model/a.ts', '../../shell/kit/b.tsx', 'shell/kit comes after model'],
  ['pages/session/model/a.ts', 'react', 'no React code'],
  ['pages/shell/kit/a.tsx', '@velmor/main/entry.ts', 'pages may not depend on it'],
  ['platform/cloud/a.ts', '../agent-server/b.ts', 'platform/cloud may not depend on it'],
])('refuses %s importing %s', (file, specifier, reason) => {
  expect(check([file, specifier])).toEqual([expect.stringContaining(reason)]);
});

// A model folder ranks before `conversation` whichever subsystem holds it, and `core/register.ts`
// before everything in `tools`. The last two importers are test code, which is dropped before any
// rule applies.
it('accepts imports of earlier layers, and any import of a test', () => {
  expect(
    check(
      ['packages/main/entry.ts', './tools/register.ts'],
      ['packages/main/tools/cron/a.ts', '../../core/register.ts'],
      ['pages/conversation/list/a.tsx', '../../session/model/b.ts'],
      ['pages/shell/base/a.test.ts', '../testing/b.ts'],
      ['packages/main/core/testing/a.ts', '../../entry.ts'],
    ),
  ).toEqual([]);
});

it.each([
  ['pages/session/composer/a.tsx', '../surface/b.tsx', 'pages/session/surface/c.tsx', '../composer/d.tsx'],
  ['pages/session/model/a.ts', '../../work-area/model/b.ts', 'pages/work-area/model/c.ts', '../../session/model/d.ts'],
])('finds a cycle between folders that starts at %s', (first, firstImport, second, secondImport) => {
  // Folders within one layer have no order, so this import alone passes. The second closes the
  // loop, which is reported once, not once per folder.
  expect(check([first, firstImport])).toEqual([]);
  expect(check([first, firstImport], [second, secondImport])).toEqual([expect.stringContaining('import each other')]);
});
