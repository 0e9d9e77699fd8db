import { percentDecoded } from '@velmor/shared/percent-decoding';
import { decodeText } from '@velmor/shared/text-encoding';
import { mimeTypeOf } from '../../../session/model/artifacts/artifact-kinds.ts';
import { pathBaseName } from '../../../shell/base/local-paths.ts';
import { EmbeddedPictures } from './embedded-pictures.ts';
import { parseForeignHtml, takeAddress } from './foreign-html.ts';
import type { ZipArchive } from './zip-archive.ts';

export interface Chapter {
  /** Within the archive. */
  path: string;
  title: string;
}

/** The chapters of an EPUB book in reading order. */
export async function chaptersOf(archive: ZipArchive): Promise<Chapter[]> {
  const container = await xmlOf(archive, 'META-INF/container.xml');
  const packagePath = container.querySelector('rootfile')?.getAttribute('full-path') ?? '';
  const contents = await xmlOf(archive, packagePath);
  const pathOf = (item: Element) => resolveInBook(item.getAttribute('href'), packagePath);
  const paths = new Map([...contents.querySelectorAll('manifest > item')].map((item) => [item.id, pathOf(item)]));
  const index = contents.querySelector('item[properties~="nav"], item[media-type="application/x-dtbncx+xml"]');
  const titles = index ? await titlesOf(archive, pathOf(index)) : undefined;
  return [...contents.querySelectorAll('spine > itemref')].flatMap((reference) => {
    const path = paths.get(reference.getAttribute('idref') ?? '');
    return path ? [{ path, title: titles?.get(path) || pathBaseName(path).replace(/\.\w+$/, '') }] : [];
  });
}

/** A chapter's body, with the pictures of the book embedded. */
export async function chapterBodyOf(archive: ZipArchive, path: string): Promise<Element> {
  const text = decodeText(await fileOf(archive, path));
  const page = new DOMParser().parseFromString(text, 'application/xhtml+xml');
  // As HTML, a tag such as <title/> would swallow the rest. But many books are not well-formed.
  const body = (!page.querySelector('parsererror') && page.querySelector('body')) || parseForeignHtml(text);
  const pictures = new EmbeddedPictures();
  for (const picture of body.querySelectorAll('img, image')) {
    let address = takeAddress(picture);
    const name = resolveInBook(address, path);
    const entry = archive.entries.find((each) => each.name === name);
    if (entry) address = await pictures.addressOf(new Blob([await archive.unpack(entry)], { type: mimeTypeOf(name) }));
    picture.setAttribute(picture.localName === 'img' ? 'src' : 'href', address);
  }
  return body;
}

/** The path in the archive that an address in the file `base` names; "" for an address outside the book. */
export function resolveInBook(address: string | null, base: string): string {
  const url = URL.parse(address ?? '', `book:/${base}`);
  return url?.protocol === 'book:' ? (percentDecoded(url.pathname.slice(1)) ?? '') : '';
}

/** By the chapter's path, from the table of contents of either version of the format. */
async function titlesOf(archive: ZipArchive, indexPath: string): Promise<Map<string, string>> {
  const titles = new Map<string, string>();
  for (const link of (await xmlOf(archive, indexPath)).querySelectorAll('nav a, navPoint > content')) {
    const label = link.localName === 'a' ? link : link.parentElement?.querySelector('text');
    const path = resolveInBook(takeAddress(link), indexPath);
    if (!titles.has(path)) titles.set(path, label?.textContent.trim() ?? '');
  }
  return titles;
}

async function xmlOf(archive: ZipArchive, path: string): Promise<Document> {
  return new DOMParser().parseFromString(decodeText(await fileOf(archive, path)), 'application/xml');
}

function fileOf(archive: ZipArchive, path: string): Promise<Uint8Array> {
  const entry = archive.entries.find(({ name }) => name === path);
  if (!entry) throw new Error(`The book lacks "${path}"`);
  return archive.unpack(entry);
}
