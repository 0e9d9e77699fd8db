import { fileExtensionOf } from '../../session/model/artifacts/artifact-paths.ts';
import { localPathOfAddress, pathBaseName, toAppFileUrlOfPath } from '../../shell/base/local-paths.ts';
import { PreviewFailure } from './formats/preview-failure.ts';

/** A reader holds the whole file in memory, and often several copies of it. */
const MAX_FILE_BYTES = 256 * 1024 * 1024;

export interface PreviewFile {
  /** A "file://", "appfile://", web, data or blob address. */
  url: string;
  name: string;
  /** The MIME type. */
  type?: string;
  /** The bytes, when the caller has read them already. */
  content?: Blob;
  /** With a new text here, the file is read again. */
  version?: string;
}

/** One file for its reader. It exists while the file is shown. */
export class PreviewSource {
  readonly name: string;
  readonly extension: string;
  /** Empty for a file that is not on this machine. */
  readonly localPath: string;
  /** The address for an element such as `img` or `video`. */
  readonly address: string;

  /**
   * @param signal Aborted when the preview goes away. Readers release what they hold then.
   * @param fail Replaces a reader's view with a message, for a failure after the reader has returned.
   */
  constructor(
    private readonly file: PreviewFile,
    readonly signal: AbortSignal,
    readonly fail: (error: unknown) => void,
  ) {
    this.name = file.name;
    this.localPath = localPathOfAddress(file.url);
    this.extension = fileExtensionOf(file.name) || fileExtensionOf(pathBaseName(this.localPath));
    // A page loads a picture only once from the same address, even if its file has changed since.
    const fragment = file.version ? `#${encodeURIComponent(file.version)}` : '';
    this.address = this.localPath ? toAppFileUrlOfPath(this.localPath) + fragment : file.url;
  }

  /** The whole file. An empty or oversized one is a failure. */
  async bytes(): Promise<Uint8Array<ArrayBuffer>> {
    const { bytes, complete } = await this.head(MAX_FILE_BYTES);
    if (!complete) throw new PreviewFailure('tooLarge');
    return bytes;
  }

  /** At most `limit` bytes from the start. An empty file is a failure. */
  async head(limit: number): Promise<{ bytes: Uint8Array<ArrayBuffer>; complete: boolean }> {
    const start = await this.readBeyond(limit).catch((cause: unknown) => {
      throw new PreviewFailure('unreadable', { cause });
    });
    if (start.size === 0) throw new PreviewFailure('empty');
    return { bytes: new Uint8Array(await start.slice(0, limit).arrayBuffer()), complete: start.size <= limit };
  }

  private async readBeyond(limit: number): Promise<Blob> {
    if (this.file.content) return this.file.content;
    const response = await fetch(this.address, { signal: this.signal });
    if (!response.ok || !response.body) throw new Error(`HTTP ${response.status}`);
    const reader = response.body.getReader();
    const chunks: BlobPart[] = [];
    for (let size = 0; size <= limit; ) {
      const { value } = await reader.read();
      if (!value) break;
      chunks.push(value);
      size += value.length;
    }
    await reader.cancel();
    return new Blob(chunks);
  }
}
