/*
 * Runs the settings against a real file in the host's user-data folder and compares what the load
 * methods return with what the file holds afterwards. Each test starts from content written by
 * `settingsWith`, so damaged, outdated or cleared files can be set up directly. Loading must leave
 * the file alone except in two cases: an invalid close behaviour and a selection that is
 * forgotten.
 */
import { readdirSync, rmSync } from 'node:fs';
import { hostname } from 'node:os';
import { expect, test } from 'vitest';
import { readJson, readText, testHost, writeFiles } from '../../agent-config/testing/test-host.ts';

const FILE = 'work-settings.json';

/**
 * `stored` reads the file itself, so a default applied by a load method cannot pass for a stored
 * value.
 */
function settingsWith(content: unknown) {
  const host = testHost();
  writeFiles(host.userDataFolder, { [FILE]: content });
  return { ...host, stored: () => readJson(host.userDataFolder, FILE) };
}

test.each(['', '{ "language": "en", "note": s3cret', '["en"]', 'null'])(
  'the damaged file %j reads as empty and is kept aside by the next write',
  (text) => {
    const { settings, stored, userDataFolder, log } = settingsWith(text);
    expect([settings.loadLanguage(), readText(userDataFolder, FILE)]).toEqual(['zh', text]);
    // This write meets the damaged file and copies it; the next one finds valid JSON, so exactly
    // one copy may exist.
    settings.saveThemeMode('dark');
    settings.saveLanguage('en');
    expect(stored()).toEqual({ themeMode: 'dark', language: 'en' });
    const copies = readdirSync(userDataFolder).filter((name) => name !== FILE);
    expect(copies.map((name) => readText(userDataFolder, name))).toEqual([text]);
    expect(log.text).not.toContain('s3cret');
  },
);

test('values that cannot be used read as their defaults; only the close behaviour is mended in the file', () => {
  const unusable = {
    themeMode: '',
    interfaceZoomFactor: '2',
    desktopName: '',
    imageRoutingEnabled: null,
    sharingWorkspaceIds: 'ws_1',
    selectedModel: 'a/b',
  };
  const { settings, stored } = settingsWith({ ...unusable, closeBehavior: 'explode' });
  expect([
    settings.loadThemeMode(),
    settings.loadInterfaceZoomFactor(),
    settings.loadDesktopName(),
    settings.loadImageRouting(),
    settings.loadSharingWorkspaceIds(null),
    settings.loadSelectedModel(),
    settings.loadCloseBehavior(),
  ]).toEqual(['system', 1, hostname(), true, [], null, 'auto']);
  // NaN must cause no write: the stored '2' would otherwise become null.
  settings.saveInterfaceZoomFactor(Number.NaN);
  expect(stored()).toEqual({ ...unusable, closeBehavior: 'auto' });
});

test.each([
  { provider: 'korvane', model: 'x' },
  { provider: 'other', model: 'korvane/x' },
])('the selection %j of an earlier version is forgotten', (selectedModel) => {
  const { settings, stored } = settingsWith({ selectedModel, debugMode: true, language: 'en' });
  expect(settings.loadSelectedModel()).toBeNull();
  expect([stored(), settings.loadAllSettings()]).toEqual([{ debugMode: true, language: 'en' }, { debugMode: true }]);
});

test('a shared workspace is listed once, and only for the account that shares it', () => {
  const { settings } = settingsWith({ sharingWorkspaceIds: ['a', 'b', 'a'] });
  // The list has no owner yet, so account 1 takes it over, and 'b' is not added again. Removing
  // 'a' then drops both of its entries and leaves ['b'].
  settings.addSharingWorkspaceId('b', '1');
  settings.removeSharingWorkspaceId('a');
  expect([settings.loadSharingWorkspaceIds('1'), settings.loadSharingWorkspaceIds('2')]).toEqual([['b'], []]);
  settings.addSharingWorkspaceId('c', '2');
  expect([settings.loadSharingWorkspaceIds('1'), settings.loadSharingWorkspaceIds('2')]).toEqual([[], ['c']]);
});

test('settings that the user has cleared do not come back with the next write', () => {
  const { settings, stored, userDataFolder } = settingsWith({ language: 'en' });
  expect(settings.loadLanguage()).toBe('en');
  // The next write must create the folder again; a remembered `language` would show up in its
  // result.
  rmSync(userDataFolder, { recursive: true });
  settings.saveThemeMode('dark');
  expect(stored()).toEqual({ themeMode: 'dark' });
});
