import { GlobalWorkerOptions, getDocument, type PDFDocumentProxy } from 'pdfjs-dist/legacy/build/pdf.mjs';
import workerAddress from 'pdfjs-dist/legacy/build/pdf.worker.min.mjs?url';
import { PreviewFailure } from './preview-failure.ts';

/** Character maps for Chinese fonts that are not embedded, the standard fonts, and the decoders of scanned pages. */
const DATA_FILES = import.meta.glob<string>(
  '../../../../node_modules/pdfjs-dist/{cmaps,standard_fonts,wasm}/*.{bcmap,pfb,ttf,wasm}',
  { eager: true, exhaustive: true, import: 'default', query: '?url&no-inline' },
);

/** Gives the library its data files from the app's own assets. */
class BundledData {
  async fetch({ filename }: { filename: string }): Promise<Uint8Array> {
    const address = Object.entries(DATA_FILES).find(([path]) => path.endsWith(`/${filename}`))?.[1];
    const response = address ? await fetch(address) : undefined;
    if (!response?.ok) throw new Error(`The PDF data file "${filename}" is missing`);
    return new Uint8Array(await response.arrayBuffer());
  }
}

/** The document and its worker last until the signal is aborted. A document's scripts are never run. */
export function openPdf(data: Uint8Array, signal: AbortSignal): Promise<PDFDocumentProxy> {
  signal.throwIfAborted();
  GlobalWorkerOptions.workerSrc = workerAddress;
  const loading = getDocument({ data, BinaryDataFactory: BundledData, isEvalSupported: false });
  signal.addEventListener('abort', () => void loading.destroy());
  return loading.promise.catch((error: unknown) => {
    throw error instanceof Error && error.name === 'PasswordException' ? new PreviewFailure('protected') : error;
  });
}
