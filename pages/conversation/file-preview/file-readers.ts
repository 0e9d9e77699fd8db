import type { ReactElement } from 'react';
import { PreviewFailure } from './formats/preview-failure.ts';
import type { PreviewSource } from './preview-source.ts';

type Reader = () => Promise<{ read(source: PreviewSource): Promise<ReactElement> }>;

const text: Reader = () => import('./readers/text-reader.tsx');

/** Each reader is a chunk of its own, loaded with the first file of its kind. */
const READERS: [extensions: string, mimeType: RegExp, reader: Reader][] = [
  ['png apng jpg jpeg jfif gif webp avif svg ico bmp', /^image\//, () => import('./readers/image-reader.tsx')],
  [
    'mp4 m4v webm mov mkv ogv mp3 wav ogg oga opus flac aac m4a',
    /^(video|audio)\//,
    () => import('./readers/media-reader.tsx'),
  ],
  ['ttf otf woff woff2', /^font\//, () => import('./readers/font-reader.tsx')],
  ['pdf', /^application\/pdf/, () => import('./readers/pdf-reader.tsx')],
  ['docx docm dotx', /wordprocessingml/, () => import('./readers/word-reader.tsx')],
  ['xlsx xlsm xlsb xls ods csv tsv', /spreadsheet|ms-excel|^text\/csv/, () => import('./readers/sheet-reader.tsx')],
  ['pptx pptm ppsx', /presentationml/, () => import('./readers/slide-reader.tsx')],
  ['eml msg', /^message\/rfc822/, () => import('./readers/mail-reader.tsx')],
  ['epub', /^application\/epub/, () => import('./readers/book-reader.tsx')],
  ['zip jar', /^application\/(x-)?zip/, () => import('./readers/archive-reader.tsx')],
  ['stl obj ply gltf glb', /^model\//, () => import('./readers/model-reader.tsx')],
  ['dxf', /dxf$/, () => import('./readers/drawing-reader.tsx')],
  ['md mdx markdown', /^text\/markdown/, () => import('./readers/markdown-reader.tsx')],
  // Systems report TypeScript as a video stream.
  ['ts mts txt log', /^text\//, text],
];

/** Some of these are text, but their source means nothing to a reader. */
const UNSUPPORTED = new Set('doc ppt rtf odt odp dwg mobi azw3 psd tif tiff heic avi wmv flv rar 7z tar gz'.split(' '));

/** Chooses the reader by the extension, else by the MIME type. The text reader refuses what turns out to be binary. */
export async function readPreview(source: PreviewSource, type = ''): Promise<ReactElement> {
  if (UNSUPPORTED.has(source.extension)) throw new PreviewFailure('unsupported');
  const [, , reader = text] =
    READERS.find(([extensions]) => extensions.split(' ').includes(source.extension)) ??
    READERS.find(([, mimeType]) => mimeType.test(type)) ??
    [];
  const { read } = await reader().catch((cause: unknown) => {
    throw new PreviewFailure('unreadable', { cause });
  });
  return read(source);
}
