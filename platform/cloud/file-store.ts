import { randomBytes } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, rmSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { DocumentFolder, writeWhole } from './document-folder.ts';

export interface StoredFile {
  fileKey: string;
  originalName: string;
  /** Without its dot; empty when the name has none. */
  fileExtension: string;
  fileSize: number;
}

/** Uploaded files under random names: what a file was called never becomes a path. */
export class FileStore {
  private readonly files: DocumentFolder<StoredFile>;
  private readonly contents: string;

  constructor(folder: string) {
    this.files = new DocumentFolder(folder);
    this.contents = join(folder, 'contents');
    mkdirSync(this.contents, { recursive: true, mode: 0o700 });
    // The record comes last: a content without one belongs to an upload that was cut off.
    for (const name of readdirSync(this.contents))
      if (!this.files.get(name)) rmSync(join(this.contents, name), { recursive: true });
  }

  async add(upload: File): Promise<StoredFile> {
    const fileKey = randomBytes(16).toString('hex');
    writeWhole(join(this.contents, fileKey), new Uint8Array(await upload.arrayBuffer()));
    const fileExtension = /\.([^./\\]+)$/.exec(upload.name)?.[1] ?? '';
    return this.files.save(fileKey, { fileKey, originalName: upload.name, fileExtension, fileSize: upload.size });
  }

  get(fileKey: string): StoredFile | undefined {
    const file = this.files.get(fileKey);
    return file && existsSync(join(this.contents, file.fileKey)) ? file : undefined;
  }

  read(file: StoredFile): Promise<Uint8Array<ArrayBuffer>> {
    return readFile(join(this.contents, file.fileKey)) as Promise<Uint8Array<ArrayBuffer>>;
  }
}
