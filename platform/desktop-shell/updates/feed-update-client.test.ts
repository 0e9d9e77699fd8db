/*
 * Builds a signed release in memory and an installation on disk, then lets the client check and
 * download through a fake network. A table of cases spoils one part of a good release at a time
 * and expects the installation to stay as it was. The remaining tests cover leftovers of earlier
 * runs, the switch at the exit, and cancelled or replaced downloads.
 */
import { createHash, generateKeyPairSync, sign } from 'node:crypto';
import { mkdirSync, mkdtempSync, readdirSync, readlinkSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { gzipSync } from 'node:zlib';
import { Header, type HeaderData } from 'tar';
import { expect, it, onTestFinished, vi } from 'vitest';
import { FeedUpdateClient } from './feed-update-client.ts';

type Entry = HeaderData & { text?: string };

/**
 * One pair for all tests: the private key signs the feed's record, and the public one is placed in
 * the installed version.
 */
const keys = generateKeyPairSync('ed25519');
const NEW = 'velmor/versions/2.0.0';
/**
 * The default target is the machine that runs the test, so the package fits it unless a case says
 * otherwise.
 */
const manifest = (version = '2.0.0', target = `${process.platform}-${process.arch}`): Entry => ({
  path: `${NEW}/package.json`,
  text: JSON.stringify({ version, target }),
});
const launcher: Entry = { path: `${NEW}/velmor`, text: '#!/bin/sh\n' };
const link = (path: string, linkpath: string): Entry => ({ path, linkpath, type: 'SymbolicLink' });

/**
 * Builds the archive by hand, so that entries can have any path, link or type. Contents are filled
 * up to whole blocks of 512 bytes: the launcher's 10 characters take one block, an empty text
 * none. The size is counted in characters, so texts must be ASCII.
 */
function tarOf(entries: Entry[]): Buffer {
  const blocks = entries.flatMap(({ text = '', ...data }) => {
    const header = Buffer.alloc(512);
    new Header({ type: 'File', mode: 0o755, size: text.length, mtime: new Date(), ...data }).encode(header);
    return [header, Buffer.from(text.padEnd(Math.ceil(text.length / 512) * 512, '\0'))];
  });
  // Two empty blocks mark the end of a tar archive.
  return Buffer.concat([...blocks, Buffer.alloc(1024)]);
}
const withEntries = (...more: Entry[]) => gzipSync(tarOf([manifest(), launcher, ...more]));

interface Setting {
  archive?: Buffer;
  /** Sent in place of the archive that is signed. */
  sent?: Buffer;
  /**
   * Laid over the record after signing, so the signature does not cover these values.
   */
  record?: object;
  hasKey?: boolean;
  origin?: string;
}

function installed({
  archive = withEntries(),
  sent = archive,
  record,
  hasKey = true,
  origin = 'https://feed.test',
}: Setting) {
  const root = mkdtempSync(join(tmpdir(), 'velmor install-'));
  onTestFinished(() => rmSync(root, { recursive: true, force: true }));
  const versionFolder = join(root, 'versions/1.0.0');
  mkdirSync(versionFolder, { recursive: true });
  symlinkSync('versions/1.0.0', join(root, 'current'));
  if (hasKey)
    writeFileSync(join(versionFolder, 'update-key.pem'), keys.publicKey.export({ type: 'spki', format: 'pem' }));

  // The order of these keys matters: their values are joined in this order to form the signed
  // text. Size and hash describe `archive`, even when `sent` differs.
  const values = {
    version: '2.0.0',
    file: 'a.tar.gz',
    size: archive.length,
    sha512: createHash('sha512').update(archive).digest('hex'),
  };
  const signature = sign(null, Buffer.from(Object.values(values).join('\n')), keys.privateKey).toString('base64');
  // Serves the record for "latest.json" and the package for every other address.
  async function* get(url: string) {
    yield url.endsWith('latest.json') ? Buffer.from(JSON.stringify({ ...values, signature, ...record })) : sent;
  }
  const client = new FeedUpdateClient(
    { feedUrl: `${origin}/release`, versionFolder, network: { get }, isNewer: () => true, language: () => 'en' },
    vi.fn(),
  );
  const update = (signal = new AbortController().signal) => client.check().then(() => client.download(signal));
  return {
    root,
    client,
    update,
    // The target of `current` first, then the sorted names in the versions folder, so abandoned
    // temporary folders show up too.
    files: () => [readlinkSync(join(root, 'current')), ...readdirSync(join(root, 'versions')).sort()],
  };
}

// The last column is a part of the expected message. Of the two links, `b` looks harmless as text,
// since `a/..` shortens to the folder itself; followed on disk, `a` is that folder and `..` leaves
// it. The truncated archive is cut within its last file: 2560 bytes go to the first two entries
// and the third header, which leaves 1440 of 5000 bytes.
it.each<[string, Setting, string]>([
  ['a feed without https', { origin: 'http://127.0.0.1.feed.test' }, 'https'],
  ['a version that is a path', { record: { version: '../2.0.0' } }, 'cannot be read'],
  ['a copy without a key', { hasKey: false }, 'no public key'],
  ['a changed record', { record: { version: '3.0.0' } }, 'signature'],
  ['too few bytes', { sent: Buffer.alloc(1) }, 'damaged'],
  ['too many bytes', { sent: Buffer.concat([withEntries(), Buffer.alloc(99)]) }, 'damaged'],
  ['a path with ".."', { archive: withEntries({ path: 'velmor/../../out' }) }, 'unsafe'],
  ['an absolute path', { archive: withEntries({ path: '/out' }) }, 'unsafe'],
  ['an absolute link', { archive: withEntries(link(`${NEW}/etc`, '/etc')) }, 'unsafe'],
  ['links that lead out together', { archive: withEntries(link('a', '.'), link('b', 'a/..')) }, 'unsafe'],
  [
    'a hard link that leads out',
    { archive: withEntries({ ...link('a', '../1.0.0/update-key.pem'), type: 'Link' }) },
    'unsafe',
  ],
  ['a device', { archive: withEntries({ path: 'a', type: 'BlockDevice' }) }, 'unsafe'],
  ['a file that is no archive', { archive: Buffer.from('text') }, 'header'],
  [
    'a truncated archive',
    { archive: gzipSync(tarOf([manifest(), launcher, { path: 'a', text: 'x'.repeat(5000) }]).subarray(0, 4000)) },
    'Truncated',
  ],
  ['another version', { archive: gzipSync(tarOf([manifest('1.5.0'), launcher])) }, 'does not hold'],
  ['another system', { archive: gzipSync(tarOf([manifest('2.0.0', 'plan9-x64'), launcher])) }, 'does not hold'],
  ['no launcher', { archive: gzipSync(tarOf([manifest()])) }, 'does not hold'],
])('installs nothing with %s', async (_, setting, reason) => {
  const { client, update, files } = installed(setting);
  const onError = vi.fn();
  client.on('error', onError);
  await expect(update()).rejects.toThrow(reason);
  // Simulates the exit as well, since an update wrongly kept as ready would only then change
  // `current`.
  client.finishAtExit();
  expect(onError).toHaveBeenCalledOnce();
  expect(files()).toEqual(['versions/1.0.0', '1.0.0']);
});

it('removes what killed runs and earlier updates have left, and switches only at the exit', async () => {
  const { root, client, update, files } = installed({ archive: withEntries(link('velmor/current', 'versions/2.0.0')) });
  // The first three must vanish, although 2.0.0 returns as the new version. `notes` is not named
  // like a version and stays.
  for (const name of ['.incoming-x', '0.9.0', '2.0.0/half', 'notes'])
    mkdirSync(join(root, 'versions', name), { recursive: true });
  symlinkSync('versions/0.9.0', join(root, 'current.next'));
  await update();
  expect(files()).toEqual(['versions/1.0.0', '1.0.0', '2.0.0', 'notes']);
  client.finishAtExit();
  // Reads through `current`, which shows that the link has moved and that `half` is not mixed into
  // the new version.
  expect(readdirSync(join(root, 'current')).sort()).toEqual(['package.json', 'velmor']);
});

it('does not install a cancelled download, and lets a later one replace a running one', async () => {
  const { client, update } = installed({});
  const token = new AbortController();
  // Cancels at the first sign of progress, while the download is still running.
  client.on('download-progress', () => token.abort());
  await expect(update(token.signal)).rejects.toMatchObject({ name: 'CancellationError' });
  expect(client.hasDownloadedUpdate()).toBe(false);

  // Both start without waiting for each other, and the second takes the place of the first. They
  // need no new check, because the result of the earlier one still holds.
  const both = await Promise.allSettled([1, 2].map(() => client.download(new AbortController().signal)));
  expect(both).toMatchObject([{ reason: { name: 'CancellationError' } }, { status: 'fulfilled' }]);
});
