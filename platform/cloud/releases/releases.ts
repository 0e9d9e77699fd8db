import { createHash, createPublicKey, sign } from 'node:crypto';
import { join } from 'node:path';
import { DocumentFolder } from '../store/document-folder.ts';
import { FileStore } from '../store/file-store.ts';

interface Release {
  /** Below "/release/": "linux/x64" for the program, "quenby" for the office apps. */
  folder: string;
  file: string;
  version: string;
  /** Set only for an office package. */
  target?: { app: string; platform: string; arch: string; format: string };
}

interface StoredRelease extends Release {
  fileKey: string;
  size: number;
  sha256: string;
  sha512: string;
}

export const OFFICE_FOLDER = 'quenby';

/** The answer when nothing is published. Its version means "no update", while a 404 would be an error. */
const NO_RELEASE = { version: '0.0.0', file: 'none', size: 0, sha512: digest('sha512', new Uint8Array()) };

/** The packages of the update feed and of the office apps. Only the last one of each kind is kept. */
export class Releases {
  private readonly releases: DocumentFolder<StoredRelease>;
  private readonly files: FileStore;

  constructor(
    data: string,
    private readonly privateKey: string,
  ) {
    this.releases = new DocumentFolder(join(data, 'releases'));
    this.files = new FileStore(join(data, 'releases', 'files'));
  }

  publicKey(): string {
    return createPublicKey(this.privateKey).export({ type: 'spki', format: 'pem' }).toString();
  }

  publish(release: Release, content: Uint8Array): void {
    const kind = [...release.folder.split('/'), ...Object.values(release.target ?? {})].join('-');
    const former = this.files.get(this.releases.get(kind)?.fileKey ?? '');
    const { fileKey, fileSize: size } = this.files.add(release.file, content);
    const digests = { sha256: digest('sha256', content), sha512: digest('sha512', content) };
    this.releases.save(kind, { ...release, fileKey, size, ...digests });
    if (former) this.files.delete(former);
  }

  /** The signature, in Base64, is over the four other values, one per line. */
  feedRecord(folder: string) {
    const { version, file, size, sha512 } = this.in(folder)[0] ?? NO_RELEASE;
    const signed = Buffer.from([version, file, size, sha512].join('\n'));
    return { version, file, size, sha512, signature: sign(null, signed, this.privateKey).toString('base64') };
  }

  officeManifest(origin: string) {
    const packages = this.in(OFFICE_FOLDER).map(({ target, version, file, sha256, size }) => ({
      ...target,
      version,
      url: `${origin}/release/${OFFICE_FOLDER}/${file}`,
      sha256,
      size,
    }));
    return { schemaVersion: 1, packages };
  }

  download(folder: string, file: string): Promise<Response> | undefined {
    const stored = this.files.get(this.in(folder).find((each) => each.file === file)?.fileKey ?? '');
    return stored && this.files.send(stored);
  }

  private in(folder: string): StoredRelease[] {
    return [...this.releases.all()].filter((each) => each.folder === folder);
  }
}

function digest(algorithm: string, content: Uint8Array): string {
  return createHash(algorithm).update(content).digest('hex');
}
