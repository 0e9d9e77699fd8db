import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { type Context, Hono } from 'hono';
import { z } from 'zod';
import type { Accounts } from '../accounts/accounts.ts';
import { signedInRoutes } from '../accounts/signed-in.ts';
import { Refusal } from '../http/envelope.ts';
import { localTime } from '../http/local-time.ts';
import { readBody, readUpload } from '../http/request-content.ts';
import { DocumentFolder } from '../store/document-folder.ts';
import type { FileStore, StoredFile } from '../store/file-store.ts';

const Feedback = z.object({
  feedbackType: z.number(),
  content: z.string(),
  fileKey: z.string().nullish(),
  remark: z.string().nullish(),
});

/** Attachments of the chat, and feedback with its log archives. */
export function fileRoutes(accounts: Accounts, files: FileStore, data: string): Hono {
  const routes = new Hono();
  const signedIn = signedInRoutes(routes, accounts);
  const feedback = new DocumentFolder<object>(join(data, 'feedback'));

  signedIn('POST', '/api/v1/file/upload', async (c) => {
    const { name, content } = await readUpload(c);
    return { fileKey: files.add(name, content).fileKey };
  });
  signedIn('GET', '/api/v1/file/meta/:key', described);
  // No model reads attachments here, so an uploaded file is ready at once.
  signedIn('GET', '/api/v1/file/parse/:key', described);
  signedIn('GET', '/api/v1/file/view/:key', download);
  // For the people who read feedback logs: the random key is the only lock.
  routes.get('/api/v1/file/view/jump/:key', download);

  signedIn('POST', '/api/v1/feedback/add', (c, { phone }) => {
    feedback.save(randomUUID(), { phone, createTime: localTime(Date.now()), ...readBody(c, Feedback) });
  });

  function described(c: Context): StoredFile {
    const file = files.get(c.req.param('key') ?? '');
    if (!file) throw new Refusal(1006, '文件不存在或已删除');
    return file;
  }

  /**
   * Uses an error status for a missing file, because the downloading program would store a JSON error as the content.
   */
  function download(c: Context): Response | Promise<Response> {
    const file = files.get(c.req.param('key') ?? '');
    return file ? files.send(file) : c.notFound();
  }

  return routes;
}
