/*
 * Builds the HTTP routes that store and hand back uploaded content and edit the API keys kept on
 * an account. Most handlers are wrapped by `signedIn`, which passes them the caller's account; the
 * jump download and the avatar pictures go without it. Small helpers turn a missing upload, file
 * or key into a `Refusal`, so a handler goes on only with a value that exists. Downloads and
 * pictures answer a missing file with 404 instead.
 */
import { randomBytes, randomUUID } from 'node:crypto';
import { join } from 'node:path';
import type { Context } from 'hono';
import { Hono } from 'hono';
import { z } from 'zod';
import { signedInBy } from './account-routes.ts';
import type { Account, Accounts } from './accounts.ts';
import { DocumentFolder } from './document-folder.ts';
import { localTime, Refusal, readBody, success } from './envelope.ts';
import { FileStore, type StoredFile } from './file-store.ts';

/** The kinds of picture that the program offers for an avatar. */
const PICTURE_TYPES: Record<string, string> = {
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  png: 'image/png',
  gif: 'image/gif',
  bmp: 'image/bmp',
  webp: 'image/webp',
  tiff: 'image/tiff',
  ico: 'image/x-icon',
  svg: 'image/svg+xml',
};

/**
 * Fields not listed here are dropped by `z.object`, which matters because the parsed body is
 * spread over the stored record.
 */
const Feedback = z.object({
  feedbackType: z.number(),
  content: z.string(),
  fileKey: z.string().nullish(),
  remark: z.string().nullish(),
});

/**
 * Unknown fields pass through and are stored with the key. `id` is optional because adding a key
 * makes its own.
 */
const ApiKeyFields = z.looseObject({ id: z.string().optional() });

/** Uploads, avatars, feedback, and the account's keys for other programs. */
export function fileRoutes(accounts: Accounts, data: string): Hono {
  const routes = new Hono();
  const signedIn = signedInBy(accounts);
  // Two stores in two folders keep the keys apart: the key of an avatar finds nothing under
  // `/file/`, and that of an attachment nothing under `/avatars/`.
  const files = new FileStore(join(data, 'files'));
  const avatars = new FileStore(join(data, 'avatars'));
  const feedback = new DocumentFolder<object>(join(data, 'feedback'));

  routes.post(
    '/api/v1/file/upload',
    signedIn(async (c) => {
      const { fileKey } = await files.add(await uploadedFile(c));
      return c.json(success({ fileKey }));
    }),
  );
  routes.get(
    '/api/v1/file/meta/:key',
    signedIn((c) => c.json(success(known(files, c)))),
  );
  routes.get(
    '/api/v1/file/parse/:key',
    signedIn((c) => {
      // Called only for its refusal when the file is missing; the answer itself carries null as
      // data.
      known(files, c);
      return c.json(success());
    }),
  );
  routes.get(
    '/api/v1/file/view/:key',
    signedIn((c) => download(files, c)),
  );
  // For the people who read feedback logs: the random key is the only lock.
  routes.get('/api/v1/file/view/jump/:key', (c) => download(files, c));

  routes.post(
    '/api/v1/account/upload-avatar',
    signedIn(async (c) => {
      const picture = await uploadedFile(c);
      // Checked before `add`, so a refused picture leaves nothing in the store. Only the name
      // counts here, not the content.
      if (!pictureType(picture.name)) throw new Refusal(1005, '请选择图片文件');
      const { fileKey } = await avatars.add(picture);
      return c.json(success({ avatar_url: new URL(`/avatars/${fileKey}`, c.req.url).href }));
    }),
  );
  routes.get('/avatars/:key', async (c) => {
    const file = avatars.get(c.req.param('key'));
    if (!file) return c.notFound();
    return c.body(await avatars.read(file), 200, {
      'Content-Type': pictureType(file.originalName) ?? 'application/octet-stream',
      // A drawing may hold scripts; as a picture it needs none.
      'Content-Security-Policy': "default-src 'none'; style-src 'unsafe-inline'; sandbox",
      'X-Content-Type-Options': 'nosniff',
    });
  });

  routes.post(
    '/api/v1/feedback/add',
    signedIn(async (c, { phone }) => {
      const id = randomUUID();
      // The body comes last in the spread but cannot replace `id`, `phone` or `createTime`, since
      // `Feedback` lets none of them through. If the body does not fit, `readBody` throws before
      // `save` runs.
      feedback.save(id, { id, phone, createTime: localTime(Date.now()), ...(await readBody(c, Feedback)) });
      return c.json(success());
    }),
  );

  routes.get(
    '/api/v1/apikey/list',
    signedIn((c, { apiKeys }) => c.json(success(apiKeys))),
  );
  routes.post(
    '/api/v1/apikey/add',
    signedIn(async (c, account) => {
      const fields = await readBody(c, ApiKeyFields);
      const apiKey = `vk-${randomBytes(24).toString('hex')}`;
      // The sent fields come first, so an `id`, `apiKey` or `createTime` in the body is
      // overwritten by the generated one.
      const key = { ...fields, id: randomUUID(), apiKey, createTime: localTime(Date.now()) };
      accounts.change(account, { apiKeys: [...account.apiKeys, key] });
      return c.json(success(key));
    }),
  );
  routes.post(
    '/api/v1/apikey/delete',
    signedIn(async (c, account) => {
      const key = apiKeyOf(account, (await readBody(c, ApiKeyFields)).id);
      // Compares by identity, which works because `apiKeyOf` returns the very element of
      // `account.apiKeys`.
      accounts.change(account, { apiKeys: account.apiKeys.filter((other) => other !== key) });
      return c.json(success());
    }),
  );
  routes.post(
    '/api/v1/apikey/update',
    signedIn(async (c, account) => {
      const fields = await readBody(c, ApiKeyFields);
      const key = apiKeyOf(account, fields.id);
      // Sent fields win over stored ones, fields not sent stay, and `id` and `apiKey` are put back
      // last. With a stored name "a", sending a new name "b" and another `apiKey` changes the name
      // alone.
      const changed = { ...key, ...fields, id: key.id, apiKey: key.apiKey };
      accounts.change(account, { apiKeys: account.apiKeys.map((other) => (other === key ? changed : other)) });
      return c.json(success(changed));
    }),
  );

  return routes;
}

export async function uploadedFile(c: Context): Promise<File> {
  // A body that is no form becomes undefined and meets the same refusal as a form without a file.
  // A text field named "file" is a string and fails the `instanceof` check too.
  const form = await c.req.formData().catch(() => undefined);
  const file = form?.get('file');
  if (!(file instanceof File)) throw new Refusal(1000, '没有收到文件');
  return file;
}

/**
 * For the answers that use the envelope; `download` does its own lookup because it needs a status
 * instead.
 */
function known(files: FileStore, c: Context): StoredFile {
  const file = files.get(c.req.param('key') ?? '');
  if (!file) throw new Refusal(1006, '文件不存在或已删除');
  return file;
}

/** An error status when the file is missing: whoever downloads would take an envelope for the content. */
async function download(files: FileStore, c: Context): Promise<Response> {
  const file = files.get(c.req.param('key') ?? '');
  if (!file) return c.notFound();
  // The name is percent-encoded as UTF-8, because a header cannot carry such characters directly:
  // "季度.pdf" becomes "%E5%AD%A3%E5%BA%A6.pdf".
  return c.body(await files.read(file), 200, {
    'Content-Type': 'application/octet-stream',
    'Content-Disposition': `attachment; filename*=UTF-8''${encodeURIComponent(file.originalName)}`,
    'X-Content-Type-Options': 'nosniff',
  });
}

function pictureType(name: string): string | undefined {
  // Takes what follows the last dot, in lower case: "me.final.JPG" gives "jpg" and so
  // "image/jpeg". An extension outside the table gives undefined.
  return PICTURE_TYPES[name.toLowerCase().split('.').pop() ?? ''];
}

/**
 * A body without an `id` searches for undefined, which no key made by the add route has, so it
 * ends in the same refusal as an unknown id.
 */
function apiKeyOf(account: Account, id: string | undefined): Account['apiKeys'][number] {
  const key = account.apiKeys.find((candidate) => candidate.id === id);
  if (!key) throw new Refusal(1004, '该 API key 不存在或已删除');
  return key;
}
