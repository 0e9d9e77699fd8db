/*
 * Checks that a given reason decides the text, so the message "host" never shows, and that the
 * text follows the current language.
 */
import { afterEach, expect, test } from 'vitest';
import { failureText } from './failure-text.ts';
import { i18n } from './translation.ts';

// The language belongs to the shared i18n object, so the switch to English would otherwise outlast
// its test.
afterEach(() => i18n.changeLanguage('zh'));

test('a reason of the host is told in the language of the interface, with its values', async () => {
  // A function, so that the second call looks the sentence up again after the switch.
  const text = () => failureText('host', { key: 'mcpHeaderCredential', values: { header: 'X-Api-Key' } });
  expect(text()).toContain('MCP 请求头 X-Api-Key 不能写入明文凭证');
  await i18n.changeLanguage('en');
  expect(text()).toContain('The header X-Api-Key may not contain the credential itself');
});
