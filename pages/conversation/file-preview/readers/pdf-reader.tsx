/*
 * Shows a PDF as a scrollable column of pages. Each page has a box of the right size from the
 * start, but its canvas and text layer exist only while it is near the view. Two scales are in
 * use: the live one sizes the boxes at once, and a delayed one decides when pages are drawn again.
 * The scroll position is kept outside the components, per document, so that a newly built view can
 * return to it.
 */
import { type PDFDocumentProxy, type PDFPageProxy, TextLayer } from 'pdfjs-dist/legacy/build/pdf.mjs';
import { type ClipboardEvent, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { useTranslation } from '../../../shell/base/translation.ts';
import { rendererLogger } from '../../../shell/host/page-logger.ts';
import { useDebouncedValue } from '../../../shell/kit/debounced-value.ts';
import { openPdf } from '../formats/pdf-document.ts';
import { MARGIN_PX, ZoomArea } from '../parts/zoom-area.tsx';
import type { PreviewSource } from '../preview-source.ts';
import './pdf-reader.css';

/**
 * PDF sizes are in points of 1/72 inch, CSS pixels are 1/96 inch.
 */
const PX_PER_POINT = 96 / 72;
const MAX_CANVAS_PIXELS = 16_000_000;
/** While the pane is being resized, the drawn pages are stretched. */
const REDRAW_DELAY_MS = 150;

const MAX_PLACES = 50;

/** Which page is at the top of the view, and how much of it is above. */
interface Place {
  index: number;
  /**
   * A fraction of the page's height, so it holds at any zoom. With a page at 1600 px that is 800
   * px high, scrolling to 1800 gives 0.25. It is slightly negative when the view starts in the gap
   * above the page.
   */
  share: number;
}

/**
 * The place of each document, the last read one at the end. The view is built anew when the file is rewritten and when
 * the user comes back from another page of the panel.
 */
const places = new Map<string, Place>();

interface Size {
  width: number;
  height: number;
}

export async function read(source: PreviewSource) {
  const pdf = await openPdf(await source.bytes(), source.signal);
  const size = (await pdf.getPage(1)).getViewport({ scale: 1 });
  // The local path comes first because `source.address` changes with the file's version, and the
  // remembered place would be lost on each rewrite.
  const address = source.localPath || source.address;
  return (
    <ZoomArea width={size.width * PX_PER_POINT} maxFit={1.25}>
      {(scale) => <PdfPages {...{ pdf, address }} firstSize={size} scale={scale * PX_PER_POINT} />}
    </ZoomArea>
  );
}

interface PdfPagesProps {
  pdf: PDFDocumentProxy;
  address: string;
  firstSize: Size;
  scale: number;
}

function PdfPages({ pdf, address, firstSize, scale }: PdfPagesProps) {
  const area = useRef<HTMLDivElement>(null);
  const drawnScale = useDebouncedValue(scale, REDRAW_DELAY_MS);
  const numbers = Array.from({ length: pdf.numPages }, (_, index) => index + 1);
  // A layout effect runs before the browser paints, so the document does not flash its first page.
  // The boxes already have their height then, though nothing is drawn in them.
  useLayoutEffect(() => {
    const place = places.get(address);
    if (area.current && place) scrollTo(area.current, place);
  }, [address]);
  return (
    <div
      ref={area}
      className="h-full overflow-auto"
      onCopy={copyWithoutStyle}
      onScroll={({ currentTarget }) => rememberPlace(address, currentTarget)}
    >
      <div className="mx-auto grid w-fit justify-items-center gap-3" style={{ padding: MARGIN_PX }}>
        {numbers.map((number) => (
          <PdfPage key={number} {...{ pdf, number, firstSize, scale, drawnScale }} />
        ))}
      </div>
    </div>
  );
}

function rememberPlace(address: string, area: HTMLElement): void {
  const pages = pagesIn(area);
  // The first page whose lower edge is below the top of the view.
  const index = pages.findIndex((page) => page.offsetTop + page.offsetHeight > area.scrollTop);
  const page = pages[index];
  if (!page) return;
  // A `Map` keeps the position of an existing key, so the key is deleted first to move it to the
  // end.
  places.delete(address);
  places.set(address, { index, share: (area.scrollTop - page.offsetTop) / page.offsetHeight });
  // With 51 keys the slice holds the oldest one, and with 50 or fewer it is empty.
  for (const each of [...places.keys()].slice(0, -MAX_PLACES)) places.delete(each);
}

function scrollTo(area: HTMLElement, { index, share }: Place): void {
  const pages = pagesIn(area);
  // The rewritten file may have fewer pages. The last one is used then.
  const page = pages[index] ?? pages.at(-1);
  if (page) area.scrollTop = page.offsetTop + share * page.offsetHeight;
}

/**
 * Every `PdfPage` renders one `section`, in page order, so an index here is the page number minus
 * 1.
 */
function pagesIn(area: HTMLElement): HTMLElement[] {
  return [...area.querySelectorAll('section')];
}

/** The selected text is transparent, and would stay so in a program that takes over its style. */
function copyWithoutStyle(event: ClipboardEvent): void {
  event.preventDefault();
  event.clipboardData.setData('text/plain', String(window.getSelection()));
}

interface PdfPageProps {
  pdf: PDFDocumentProxy;
  number: number;
  /** The assumed size of a page until the page has been read. */
  firstSize: Size;
  scale: number;
  drawnScale: number;
}

/** Drawn only while it is near the view, so that a long document holds few canvases. */
function PdfPage({ pdf, number, firstSize, scale, drawnScale }: PdfPageProps) {
  const { t } = useTranslation();
  const paper = useRef<HTMLDivElement>(null);
  const [near, setNear] = useState(false);
  const [size, setSize] = useState(firstSize);
  const [failed, setFailed] = useState(false);

  useEffect(() => {
    const element = paper.current;
    if (!element) return;
    // The root is the scrolling element of `PdfPages`, found by its class name. The margin extends
    // it by its own size on every side, so a page is drawn before it scrolls into view.
    const options = { root: element.closest('.overflow-auto'), rootMargin: '100%' };
    // Several changes may arrive together, and the last one is the current state.
    const observer = new IntersectionObserver((entries) => setNear(!!entries.at(-1)?.isIntersecting), options);
    observer.observe(element);
    return () => observer.disconnect();
  }, []);

  useEffect(() => {
    // Away from the view, the canvas and the text are dropped. The box keeps its size, so the
    // scroll position does not move.
    if (!near) return paper.current?.replaceChildren();
    const wanted = new AbortController();
    const draw = async () => {
      const page = await pdf.getPage(number);
      // Pages may differ in size. The box takes the real one once the page is read.
      setSize(page.getViewport({ scale: 1 }));
      const layers = await layersOf(page, drawnScale, wanted.signal);
      // The old layers stay until the new ones are complete, so a page does not go blank while it
      // is redrawn.
      if (!wanted.signal.aborted) paper.current?.replaceChildren(...layers);
    };
    draw().catch((error: unknown) => {
      // Cancelling a drawing rejects its promise, which is no damage to report.
      if (wanted.signal.aborted) return;
      rendererLogger.warn('[FilePreview] cannot draw PDF page', number, error);
      setFailed(true);
    });
    return () => wanted.abort();
  }, [pdf, number, near, drawnScale]);

  const style = { width: size.width * scale, height: size.height * scale, '--total-scale-factor': scale };
  return (
    <section aria-label={t('filePreview.page', { n: number })} style={style} className="relative bg-paper">
      <div ref={paper} className="pdf-page" />
      {failed && <p className="p-6 text-center text-paper-ink text-row">{t('filePreview.damagedHint')}</p>}
    </section>
  );
}

/** The page's picture, and its invisible text for selecting and copying. */
async function layersOf(page: PDFPageProxy, scale: number, signal: AbortSignal): Promise<HTMLElement[]> {
  signal.throwIfAborted();
  const viewport = page.getViewport({ scale });
  // At least two canvas pixels per CSS pixel, unless the canvas would exceed the limit. A page of
  // 1000 × 1000 is drawn at 2000 × 2000, while one of 4000 × 4000 gets a density of 1.
  const density = Math.min(
    Math.max(2, devicePixelRatio),
    Math.sqrt(MAX_CANVAS_PIXELS / (viewport.width * viewport.height)),
  );
  // Only the canvas uses the denser viewport. The text layer below is laid out in CSS pixels.
  const pixels = page.getViewport({ scale: scale * density });
  const canvas = Object.assign(document.createElement('canvas'), { width: pixels.width, height: pixels.height });
  const drawing = page.render({ canvas, viewport: pixels });
  signal.addEventListener('abort', () => drawing.cancel());
  await drawing.promise;
  const container = document.createElement('div');
  await new TextLayer({ textContentSource: await page.getTextContent(), container, viewport }).render();
  page.cleanup();
  return [canvas, container];
}
