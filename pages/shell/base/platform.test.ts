/*
 * Covers the Mac key with and without a plus sign. The expected texts need a navigator.platform
 * without "mac", read when platform.ts loads.
 */
import { expect, test } from 'vitest';
import { withShortcutKey } from './platform.ts';

test('shortcuts are named by the key that this platform has', () => {
  expect(['过滤文件名（⌘F）', '⌘+Enter Save'].map(withShortcutKey)).toEqual([
    '过滤文件名（Ctrl+F）',
    'Ctrl+Enter Save',
  ]);
});
