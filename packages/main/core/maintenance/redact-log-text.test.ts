/*
 * Checks the masking of log text against pairs of an input and its exact expected output. Some
 * inputs must come out unchanged, such as a server token of 15 characters, one short of the 16
 * that the mask asks for. Each pair is tried as plain text and then inside growing layers of JSON,
 * where the escaping before each quote changes and the end of a value must still be found.
 */
import { expect, it } from 'vitest';
import { redactLogText } from './redact-log-text.ts';

/**
 * Wrapping `a"b` once puts one backslash before the quote, a second time three and a third time
 * seven.
 */
const logged = (message: string) => JSON.stringify({ message, source: 'main' });

it.each([
  ['open d:\\users\\林\\a.txt failed', 'open d:\\users\\<user>\\a.txt failed'],
  ['Authorization: Bearer abc.def, next', 'Authorization: <redacted>, next'],
  ['{"authorization":"Bearer abc","a":1}', '{"authorization":"<redacted>","a":1}'],
  ['authorization=abc;x', 'authorization=<redacted>;x'],
  ['Host token: 0123456789abcdef-01 ok', 'Host token: <redacted> ok'],
  ['server token 0123456789abcde', 'server token 0123456789abcde'],
  ['Proxy-Authorization: Basic dXNlcjpwdw== sent', 'Proxy-Authorization: <redacted> sent'],
  ['{"Authorization":"Basic dXNlcjpwdw=="}', '{"Authorization":"<redacted>"}'],
  [
    'Authorization: Bearer a\r\nx-api-key: b\r\nHost: c',
    'Authorization: <redacted>\r\nx-api-key: <redacted>\r\nHost: c',
  ],
  ['GET /v1?api_key=a\\/b 401', 'GET /v1?api_key=<redacted> 401'],
  ['{"url":"https://a.test/?token=abc","n":"d"}', '{"url":"https://a.test/?token=<redacted>","n":"d"}'],
  ['fetch http://me:a@b@c.test/v1?x=d@e failed', 'fetch http://<redacted>@c.test/v1?x=d@e failed'],
  ['DB_PASSWORD=a&b max_tokens=5', 'DB_PASSWORD=<redacted> max_tokens=5'],
  ["{ 'x-api-key': 'a b', Authorization: 'Bearer c' }", "{ 'x-api-key': '<redacted>', Authorization: '<redacted>' }"],
  ['{"password": "a b","x-api-key":"c","n":"d"}', '{"password": "<redacted>","x-api-key":"<redacted>","n":"d"}'],
  ['PLEXA_API_KEY="abc" ok', 'PLEXA_API_KEY="<redacted>" ok'],
  [JSON.stringify({ clientSecret: 'a"b\\"c\\', n: 'd' }), '{"clientSecret":"<redacted>","n":"d"}'],
  [JSON.stringify({ secret: 'token="a" b', n: 'd' }), '{"secret":"<redacted>","n":"d"}'],
  ['{"accessToken":"cut short', '{"accessToken":"<redacted>'],
  ['{"tokens":"12","token":3}', '{"tokens":"12","token":3}'],
])('masks %s, plain and inside up to three levels of JSON', (plain, masked) => {
  // Input and expectation are wrapped alike, so the envelope around a masked value, with its
  // closing quotes and `source`, must survive as well.
  let [text, expected] = [plain, masked];
  for (let level = 0; level <= 3; level += 1) {
    expect(redactLogText(text)).toBe(expected);
    [text, expected] = [logged(text), logged(expected)];
  }
});
