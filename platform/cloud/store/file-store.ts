import { randomBytes } from 'node:crypto';
import { mkdirSync, readdirSync, rmSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { DocumentFolder, writeWhole } from './document-folder.ts';

export interface StoredFile {
  fileKey: string;
  originalName: string;
  /** Without the dot. Empty for a name without an extension. */
  fileExtension: string;
  fileSize: number;
}

/** Files under random names: neither what a file was called nor a key from a request ever becomes a path. */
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

  add(originalName: string, content: Uint8Array): StoredFile {
    const fileKey = randomBytes(16).toString('hex');
    writeWhole(join(this.contents, fileKey), content);
    const fileExtension = /\.([^./\\]+)$/.exec(originalName)?.[1] ?? '';
    return this.files.save(fileKey, { fileKey, originalName, fileExtension, fileSize: content.length });
  }

  get(fileKey: string): StoredFile | undefined {
    return this.files.get(fileKey);
  }

  delete({ fileKey }: StoredFile): void {
    this.files.delete(fileKey);
    rmSync(join(this.contents, fileKey), { force: true });
  }

  /** The file as an answer: a download, unless the headers say otherwise. */
  async send(file: StoredFile, headers: Record<string, string> = asDownload(file)): Promise<Response> {
    const content = await readFile(join(this.contents, file.fileKey));
    return new Response(content, {
      headers: { ...headers, 'Content-Length': String(content.length), 'X-Content-Type-Options': 'nosniff' },
    });
  }
}

function asDownload({ originalName }: StoredFile): Record<string, string> {
  // In this header an apostrophe, a bracket and an asterisk need their escapes too.
  const name = encodeURIComponent(originalName).replace(/['()*]/g, (sign) => `%${sign.charCodeAt(0).toString(16)}`);
  return { 'Content-Type': 'application/octet-stream', 'Content-Disposition': `attachment; filename*=UTF-8''${name}` };
}
