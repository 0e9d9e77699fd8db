/*
 * Exercises the shared `i18n` object and the `useTranslation` hook against the real catalogues.
 * There is one i18next instance for the whole page, so the language and the loaded texts carry
 * over from test to test. The hook below sets the language back to Chinese, but English texts stay
 * loaded once read, which is why the order of the tests matters.
 */
import { act, render, screen } from '@testing-library/react';
import { afterEach, expect, test } from 'vitest';
import { i18n, useTranslation } from './translation.ts';

// The promise is returned, so the next test waits for the switch; `act` covers the redraw of views
// that are still mounted.
afterEach(() => act(() => i18n.changeLanguage('zh')));

function View() {
  return <p>{useTranslation().t('common.cancel')}</p>;
}

// Test this first, before the English texts are loaded.
test('the last of several quick switches wins', async () => {
  // Both switches start before either ends. English has to be imported first while Chinese is
  // bundled, so the earlier request can finish last and must not win.
  await act(() => Promise.all([i18n.changeLanguage('en'), i18n.changeLanguage('zh')]));
  expect(i18n.t('common.cancel')).toBe('取消');
});

test('a page starts in Chinese, and a switch redraws the open views but no text that was kept', async () => {
  render(<View />);
  const kept = i18n.t('common.cancel');
  expect(screen.getByText('取消')).toBeTruthy();

  await act(() => i18n.changeLanguage('en'));

  expect(screen.getByText('Cancel')).toBeTruthy();
  expect(i18n.t('common.cancel')).toBe('Cancel');
  expect(kept).toBe('取消');
});

test('values are inserted as they stand', () => {
  // Each part would change under some kind of processing: HTML escaping, i18next nesting with
  // `$t(...)`, a second round of placeholders, and `$&`, which a string replacement expands to the
  // match.
  const odd = '<b>$t(common.ok) {{action}} $&</b>';
  expect(i18n.t('common.actionNotRegistered', { action: odd })).toBe(`主进程没有注册 ${odd} 事件`);
});

test('a number called count chooses the English form for one', async () => {
  // English takes `keyCount_one` for 1 and the plain `keyCount` for 2 and 0. Chinese has one
  // plural form, so its text is the same for all three.
  const texts = () => [1, 2, 0].map((count) => i18n.t('apiKeys.keyCount', { count }));
  expect(texts()).toEqual(['1 个', '2 个', '0 个']);
  await act(() => i18n.changeLanguage('en'));
  expect(texts()).toEqual(['1 key', '2 keys', '0 keys']);
});

test('a placeholder without a value stays in the text', () => {
  // The cast is needed because `Translate` refuses this key without its `action` value at compile
  // time.
  const t = i18n.t as (key: string, values?: object) => string;
  expect(t('common.actionNotRegistered')).toBe('主进程没有注册 {{action}} 事件');
  expect(t('common.actionNotRegistered', { other: 1 })).toBe('主进程没有注册 {{action}} 事件');
});

test('a value that is no text returns the default text, else the key', () => {
  const t = i18n.t as (key: string) => string;
  expect(i18n.t('halden.agents.names.my agent', { defaultValue: 'My agent: {{new}}' })).toBe('My agent: {{new}}');
  expect(i18n.t('settings.theme', { defaultValue: 'Theme' })).toBe('Theme');
  expect(t('settings.theme')).toBe('settings.theme');
  // With `nsSeparator` off, the colon does not split the key, so it comes back whole.
  expect(t('no.such: key')).toBe('no.such: key');
});

test('an output path keeps the placeholder that the agent fills in', () => {
  expect(i18n.t('halden.automations.templates.weeklyReport.outputPath')).toContain('{{yearWeek}}.md');
});
