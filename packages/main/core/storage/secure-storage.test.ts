/*
 * Checks encrypted storage through its file: what a second instance can read, what the file
 * reveals, and which changes make a value absent. A restart is simulated by opening the same
 * folder again, which derives the key anew from the stored salt. Passing `{}` as the environment
 * keeps variables of the test machine out of the store name and the pass phrase.
 */
import { createCipheriv, pbkdf2Sync } from 'node:crypto';
import { cpSync, rmSync, statSync } from 'node:fs';
import { homedir, platform, userInfo } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { readJson, readText, testHost, testLog, writeFiles } from '../../agent-config/testing/test-host.ts';
import { testFolder } from '../testing/test-folder.ts';
import { openSecureStorage } from './secure-storage.ts';

const FILE = 'work-secure-storage.json';
const KEY = 'sk-密钥-0123456789';

function storeWithKey() {
  const host = testHost();
  host.secrets.setApiKey('openai', KEY);
  return { ...host, folder: host.userDataFolder };
}

test('keys and records are available after a restart, and no file contains them unencrypted', () => {
  const { secrets, settings, folder, log } = storeWithKey();
  secrets.setApiKey('xai', KEY);
  secrets.saveSecureObject('feishu', { secret: KEY });
  settings.saveLanguage('en');

  const again = openSecureStorage(folder, log, {});
  expect([again.getApiKey('openai'), again.loadSecureObject('feishu')]).toEqual([KEY, { secret: KEY }]);
  expect(readText(folder, FILE) + log.text).not.toContain('0123456789');
  // Two of the three values encrypt the same text, so three different results show that each
  // encryption draws a fresh IV.
  expect(new Set(Object.values(readJson(folder, FILE).values)).size).toBe(3);
  for (const file of [FILE, 'work-settings.json']) expect(statSync(join(folder, file)).mode & 0o777).toBe(0o600);
  // `secrets` sees the removal made through `again` because values are read from the file at each
  // call; only the derived key is cached.
  expect([again.removeApiKey('xai'), again.removeApiKey('xai'), secrets.getApiKey('xai')]).toEqual([true, false, null]);
});

test('the files that users have stay readable: derivation and form must not change', () => {
  const folder = testFolder();
  // Fixed bytes stand in for the random salt and IV, and the steps are spelled out here without
  // the module's code. A change to the phrase, the rounds or the field order there makes this test
  // fail.
  const [salt, iv] = [Buffer.alloc(32, 1), Buffer.alloc(12, 2)];
  const phrase = [platform(), homedir(), userInfo().username, folder, 'velmor-work-secrets'].join(':');
  const cipher = createCipheriv('aes-256-gcm', pbkdf2Sync(phrase, salt, 100_000, 32, 'sha256'), iv);
  const text = Buffer.concat([cipher.update(KEY), cipher.final()]);
  const value = [iv, cipher.getAuthTag(), text].map((field) => field.toString('base64')).join(':');
  writeFiles(folder, { [FILE]: { salt: salt.toString('base64'), values: { 'apiKey:openai': value } } });
  expect(openSecureStorage(folder, testLog(), {}).getApiKey('openai')).toBe(KEY);
});

test('another identity, or a copy in another folder, reads nothing and destroys nothing', () => {
  const { folder, log, secrets } = storeWithKey();
  const copy = testFolder();
  cpSync(folder, copy, { recursive: true });
  // The folder's path is part of the pass phrase, so the copy derives another key from the same
  // salt.
  expect(openSecureStorage(copy, log, {}).hasStoredApiKey()).toBe(false);
  expect(openSecureStorage(folder, log, { VELMOR_SECURE_IDENTITY: 'another' }).hasStoredApiKey()).toBe(false);
  expect(secrets.getApiKey('openai')).toBe(KEY);
});

// The field count stops the first case and authentication the second. In the third, 16 Base64
// characters decode to 12 bytes, which the required tag length of 16 refuses.
test.each<[string, (fields: string[]) => unknown[]]>([
  ['a fourth field', (fields) => [...fields, 'AA==']],
  ['another tag', ([iv, , text]) => [iv, Buffer.alloc(16).toString('base64'), text]],
  ['a shortened tag', ([iv, tag, text]) => [iv, tag?.slice(0, 16), text]],
])('a value with %s counts as absent', (_, damage) => {
  const { folder, secrets } = storeWithKey();
  const { salt, values } = readJson(folder, FILE);
  writeFiles(folder, {
    [FILE]: { salt, values: { 'apiKey:openai': damage(values['apiKey:openai'].split(':')).join(':') } },
  });
  expect(secrets.getApiKey('openai')).toBeNull();
});

test('a key stored after the user has deleted the store can be read after a restart', () => {
  const { folder, secrets, log } = storeWithKey();
  rmSync(join(folder, FILE));
  // `secrets` still caches the key of the deleted salt. It must notice the new salt and derive
  // again, or the restarted instance could not decrypt this value.
  secrets.setApiKey('xai', KEY);
  expect(openSecureStorage(folder, log, {}).getAllApiKeys()).toMatchObject({ openai: null, xai: KEY });
});
