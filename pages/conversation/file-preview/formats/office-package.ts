import { decodeText } from '@velmor/shared/text-encoding';
import { zipSync } from 'fflate';
import { PreviewFailure } from './preview-failure.ts';
import { ZipArchive } from './zip-archive.ts';

/**
 * The parts of an office file. Each XML part is parsed when it is first asked for, and all steps get the same document.
 * `pack` writes every edited one once.
 */
export class OfficePackage {
  private readonly documents = new Map<string, Document>();
  private readonly edited = new Map<string, Document>();

  private constructor(private readonly parts: Record<string, Uint8Array>) {}

  static async open(bytes: Uint8Array<ArrayBuffer>): Promise<OfficePackage> {
    // A protected office file is wrapped in a compound file.
    if (bytes[0] === 0xd0 && bytes[1] === 0xcf) throw new PreviewFailure('protected');
    const archive = new ZipArchive(bytes);
    const parts: Record<string, Uint8Array> = {};
    for (const entry of archive.entries) parts[entry.name] = await archive.unpack(entry);
    return new OfficePackage(parts);
  }

  has(name: string): boolean {
    return this.parts[name] !== undefined;
  }

  names(pattern: RegExp): string[] {
    return Object.keys(this.parts).filter((name) => pattern.test(name));
  }

  /** A part that may be missing. Changes to it are lost unless it is edited, too. */
  read(name: string): Document | undefined {
    const part = this.parts[name];
    if (part && !this.documents.has(name)) {
      this.documents.set(name, new DOMParser().parseFromString(decodeText(part), 'application/xml'));
    }
    return this.documents.get(name);
  }

  /** A part to change. Throws if it is missing. */
  edit(name: string): Document {
    const document = this.read(name);
    if (!document) throw new Error(`The file lacks "${name}"`);
    this.edited.set(name, document);
    return document;
  }

  editAll(pattern: RegExp): Document[] {
    return this.names(pattern).map((name) => this.edit(name));
  }

  /** The name of the part to which another one has a relationship; "" if there is none. */
  targetOf(name: string, relationship: string): string {
    const relationships = this.read(name.replace(/[^/]+$/, '_rels/$&.rels'));
    const target = relationships?.querySelector(relationship)?.getAttribute('Target');
    return target ? new URL(target, `file:///${name}`).pathname.slice(1) : '';
  }

  /** For workbooks, which are read in a worker, where nothing parses XML. */
  changeText(name: string, change: (xml: string) => string): void {
    const part = this.parts[name];
    if (part) this.parts[name] = new TextEncoder().encode(change(decodeText(part)));
  }

  /** Without compression, so that a library cannot be made to unpack gigabytes. */
  pack(): Uint8Array<ArrayBuffer> {
    for (const [name, document] of this.edited) {
      this.parts[name] = new TextEncoder().encode(new XMLSerializer().serializeToString(document));
    }
    return zipSync(this.parts, { level: 0 });
  }
}
