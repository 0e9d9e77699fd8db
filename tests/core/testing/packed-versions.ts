import { execFile } from 'node:child_process';
import { mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { promisify } from 'node:util';
import type { RunningCloud } from '../../../platform/cloud/testing/running-cloud.ts';
import { TestHome } from '../../testing/test-home.ts';

const PACK_SCRIPT = fileURLToPath(new URL('../../../scripts/pack.mjs', import.meta.url));
const run = promisify(execFile);

export const OLDER: string = JSON.parse(
  readFileSync(new URL('../../../package.json', import.meta.url), 'utf8'),
).version;
export const NEWER = '999.0.0';
/** The newer version's archive on the feed. */
export const NEWER_FILE = 'velmor.tar.gz';

/** The checkout, packed once for a feed with this key. */
export class PackedVersions {
  private constructor(
    private readonly scratch: TestHome,
    private readonly older: string,
  ) {}

  static async pack(publicKey: string): Promise<PackedVersions> {
    const scratch = new TestHome();
    const env = { ...scratch.environment(), VELMOR_UPDATE_KEY: publicKey };
    const { stdout } = await run(process.execPath, [PACK_SCRIPT, '--out', scratch.folder], { env });
    return new PackedVersions(scratch, stdout.trim().split('\n').at(-1) ?? '');
  }

  /** Packs the checkout for the feed of this cloud, which then offers a newer version. */
  static async offeredBy(cloud: RunningCloud): Promise<PackedVersions> {
    const { publicKey } = await cloud.control<{ publicKey: string }>('GET', 'release-key');
    const packed = await PackedVersions.pack(publicKey);
    const content = readFileSync(await packed.deriveNewer(), 'base64');
    const target = { platform: 'linux', arch: process.arch };
    await cloud.control('POST', 'release', { ...target, version: NEWER, file: NEWER_FILE, content });
    return packed;
  }

  /** Unpacks the older version as a user does, and gives the folder of the installation. */
  async install(folder: string): Promise<string> {
    mkdirSync(folder, { recursive: true });
    await run('tar', ['-xzf', this.older, '-C', folder]);
    return join(folder, 'velmor');
  }

  /** The path of an archive with the same program under a higher version, and whatever `change` adds to it. */
  async deriveNewer(change?: (versionFolder: string) => void): Promise<string> {
    const versions = join(await this.install(this.scratch.folder), 'versions');
    const folder = join(versions, NEWER);
    renameSync(join(versions, OLDER), folder);
    const manifest = join(folder, 'package.json');
    writeFileSync(manifest, JSON.stringify({ ...JSON.parse(readFileSync(manifest, 'utf8')), version: NEWER }));
    change?.(folder);
    const archive = join(this.scratch.folder, 'newer.tar.gz');
    await run('tar', ['-I', 'gzip -1', '-cf', archive, '-C', this.scratch.folder, 'velmor/versions']);
    return archive;
  }

  remove(): Promise<void> {
    return this.scratch.remove();
  }
}
