/*
 * Turns a Word document into a zoomable preview of its pages. The prepared bytes are rendered into
 * a detached element, whose pages are then completed, checked for content and measured. The
 * element goes into a frame whose zoom is based on the widest page, and a notice appears if the
 * preparation reported missing drawings.
 */
import { renderAsync } from 'docx-preview';
import { colorOf } from '../../../shell/base/theme-tokens.ts';
import { useTranslation } from '../../../shell/base/translation.ts';
import { PreviewFailure } from '../formats/preview-failure.ts';
import { prepareDocument } from '../formats/word-document.ts';
import { completePages } from '../formats/word-pages.ts';
import { DocumentFrame, PAGED_STYLES } from '../parts/document-frame.tsx';
import { PreviewNotice } from '../parts/preview-notice.tsx';
import { ZoomArea } from '../parts/zoom-area.tsx';
import type { PreviewSource } from '../preview-source.ts';

/**
 * CSS counts 96 pixels to the inch and 72 points.
 */
const PX_PER_POINT = 96 / 72;
const STYLES = `${PAGED_STYLES}
  section.docx { margin: 0 auto 16px; background: ${colorOf('paper', false)}; }
  section.docx > article:not(:last-of-type) { margin-bottom: 0; }
  /* Text boxes have the size in which their text fits in Word. Here, it may need more. */
  section.docx { overflow: clip visible; }
  section.docx svg, section.docx foreignObject { overflow: visible; }
  section.docx p.continued-paragraph::before { content: none; }
  ins { color: ${colorOf('ok', false)}; }
  del { color: ${colorOf('bad', false)}; }`;

const OPTIONS = {
  inWrapper: false,
  useBase64URL: true,
  renderAltChunks: false,
  // With the default, the library begins a page with every section.
  ignoreLastRenderedPageBreak: false,
  renderChanges: true,
  renderComments: true,
};

export async function read(source: PreviewSource) {
  const { bytes, lacksDrawings } = await prepareDocument(await source.bytes());
  const content = document.createElement('div');
  // The same element receives the body and the library's styles, so the styles move into the frame
  // along with the pages.
  await renderAsync(bytes, content, content, OPTIONS);
  const pages = completePages(content);
  // A picture or table counts as content even without text. An empty list of pages also fails
  // here, so the maximum below has at least one value.
  if (!pages.some((page) => page.textContent.trim() || page.querySelector('img, svg, table'))) {
    throw new PreviewFailure('blank');
  }
  // The widest page decides, so that a landscape page among upright ones fits too: widths of 595pt
  // and 842pt give 842 * 96 / 72, about 1123 pixels.
  const width = Math.max(...pages.map((page) => Number.parseFloat(page.style.width))) * PX_PER_POINT;
  return (
    <DocumentView key="document" name={source.name} content={content} width={width} lacksDrawings={lacksDrawings} />
  );
}

interface DocumentViewProps {
  name: string;
  content: Element;
  width: number;
  lacksDrawings: boolean;
}

function DocumentView({ name, content, width, lacksDrawings }: DocumentViewProps) {
  const { t } = useTranslation();
  return (
    <div className="flex h-full flex-col">
      <div className="min-h-0 flex-1">
        <ZoomArea width={width}>
          {(scale) => <DocumentFrame title={name} content={content} styles={STYLES} scale={scale} keepsPlace />}
        </ZoomArea>
      </div>
      {lacksDrawings && <PreviewNotice>{t('filePreview.drawingsMissing')}</PreviewNotice>}
    </div>
  );
}
