import { expect, it } from 'vitest';
import { logFileName } from './log-file-name.ts';

it.each([
  [`attachment; filename="a.log"; filename*=UTF-8''app%20%E6%97%A5%E5%BF%97.log; x=1`, 'app 日志.log'],
  ['attachment; filename="a;b.log"', 'a;b.log'],
  ['attachment; filename= plain.log ; x=1', 'plain.log'],
  ['attachment; filename="100%.log"', '100%.log'],
  ['attachment; filename="../../etc/passwd"', 'passwd'],
  ["attachment; filename*=UTF-8''..%2F..%5Cevil%3Cb%3E.log", 'evil_b_.log'],
  ['attachment; filename=".."', 'feedback-log.zip'],
  ["attachment; filename*=UTF-8''%2E%2E", 'feedback-log.zip'],
  ['attachment; filename="a/."', 'feedback-log.zip'],
  ['attachment; filename=""', 'feedback-log.zip'],
  ['attachment; filename="Cache.JSON"', 'log-Cache.JSON'],
  ['attachment; filename="cache.json. "', 'log-cache.json'],
  [`attachment; filename="${'a'.repeat(300)}"`, 'a'.repeat(180)],
  [`attachment; filename*=UTF-8''${encodeURIComponent('长'.repeat(100))}`, '长'.repeat(66)],
])('names a download with %s as %s', (disposition, name) => {
  expect(logFileName(new Headers({ 'Content-Disposition': disposition }))).toBe(name);
});

it('names a download without a name by its kind', () => {
  const named = (type: string) => logFileName(new Headers({ 'Content-Type': type }));
  expect(['application/ZIP', 'application/json', 'text/plain', 'image/png'].map(named)).toEqual([
    'feedback-log.zip',
    'feedback-log.json',
    'feedback-log.log',
    'feedback-log.bin',
  ]);
});
