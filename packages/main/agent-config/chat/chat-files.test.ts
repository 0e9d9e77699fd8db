/*
 * Uploads a named pipe instead of a file and expects a failure result and a log entry, not a wait
 * without end.
 */
import { execFileSync } from 'node:child_process';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { testFolder } from '../../core/testing/test-folder.ts';
import { testLog } from '../testing/test-host.ts';
import { chatUploadFile } from './chat-files.ts';

test('a pipe that was chosen as an attachment is refused, and does not stop the host', async () => {
  const filePath = join(testFolder(), 'report.pdf');
  // Reading a pipe waits for a writer, and none exists here. Without the check for a regular file,
  // the upload would hang until the test times out.
  execFileSync('mkfifo', [filePath]);
  const log = testLog();
  // What the cloud's client does first with a form.
  const post = async <Data>(_path: string, form: unknown) => {
    await new Response(form as FormData).arrayBuffer();
    return { code: 0, data: { fileKey: 'key' } as Data, msg: '' };
  };
  const api = { post, get: async <Data>() => ({ code: 0, data: null as Data, msg: '' }) };
  expect((await chatUploadFile({ filePath }, api, log)).code).toBe(-1);
  expect(log.text).toContain('is not a regular file');
});
