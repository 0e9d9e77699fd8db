/*
 * Measures how far the host's peak memory rises while it downloads an update of about 200 MB. It
 * packs the program, swells a newer version with random bytes, signs a record for it and serves
 * both from a local HTTP server. The installed older version then runs against that feed. The peak
 * is reset after the check for updates and read again when the download is reported as done.
 */
import { createHash, generateKeyPairSync, randomBytes, sign } from 'node:crypto';
import { once } from 'node:events';
import { readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { RunningCloud } from '../../platform/cloud/testing/running-cloud.ts';
import { type Figure, surplus } from '../../scripts/figure.ts';
import { RunningProgram } from '../testing/running-program.ts';
import { TestHome } from '../testing/test-home.ts';
import { NEWER, PackedVersions } from './testing/packed-versions.ts';

const UPDATE_BYTES = 200 * 1024 * 1024;
const MEMORY_GOAL_MB = 64;
const SETTLE_MS = 3000;

export const title = 'Updating';

export async function* measure(): AsyncIterable<Figure> {
  const { publicKey, privateKey } = generateKeyPairSync('ed25519');
  const packed = await PackedVersions.pack(publicKey.export({ type: 'spki', format: 'pem' }).toString());
  // Random bytes hardly compress, so the archive keeps its size in spite of gzip.
  const archive = readFileSync(
    await packed.deriveNewer((folder) => writeFileSync(join(folder, 'filling'), randomBytes(UPDATE_BYTES))),
  );
  // This bench serves the feed itself, because the local cloud accepts a release only as one JSON body.
  const values = {
    version: NEWER,
    file: 'new.tar.gz',
    size: archive.length,
    sha512: createHash('sha512').update(archive).digest('hex'),
  };
  // The signature covers the values joined by newlines in the order version, file, size, sha512,
  // so the order of the keys above matters. Ed25519 takes no separate digest, hence null.
  const signature = sign(null, Buffer.from(Object.values(values).join('\n')), privateKey).toString('base64');
  const feed = createServer(({ url }, response) =>
    response.end(url?.endsWith('latest.json') ? JSON.stringify({ ...values, signature }) : archive),
  );
  await once(feed.listen(0, '127.0.0.1'), 'listening');

  const home = new TestHome();
  const cloud = await RunningCloud.start();
  try {
    const launcher = join(await packed.install(home.folder), 'velmor');
    const environment = { VELMOR_UPDATE_ORIGIN: `http://127.0.0.1:${(feed.address() as AddressInfo).port}` };
    const program = await RunningProgram.start({ home, cloud, launcher, environment });
    await program.request('checkForUpdate', { manual: true });
    // Lets the start and the check settle, so that their memory belongs to the baseline.
    await pause(SETTLE_MS);

    const proc = `/proc/${program.host.process.pid}`;
    // VmHWM is the largest resident size so far, in kB.
    const peakMb = () => Number(/^VmHWM:\s+(\d+)/m.exec(readFileSync(`${proc}/status`, 'utf8'))?.[1]) / 1024;
    // Resets the peak value to the current size.
    writeFileSync(`${proc}/clear_refs`, '5');
    // Right after the reset, the peak equals the current size and serves as the baseline.
    const bare = peakMb();
    await program.request('downloadUpdate');
    await program.hears('updater:update-downloaded');
    const ours = peakMb();
    await program.stop();
    yield surplus("the host's peak memory during a 200 MB update", { ours, bare, unit: 'MB' }, MEMORY_GOAL_MB);
  } finally {
    feed.close();
    await Promise.all([cloud.stop(), home.remove(), packed.remove()]);
  }
}
