import { renderAsync } from 'docx-preview';
import { colorOf } from '../../../shell/base/theme-tokens.ts';
import { uncompressedPackage } from '../formats/office-package.ts';
import { PreviewFailure } from '../formats/preview-failure.ts';
import { DocumentFrame, PAGED_STYLES } from '../parts/document-frame.tsx';
import { ZoomArea } from '../parts/zoom-area.tsx';
import type { PreviewSource } from '../preview-source.ts';

const PX_PER_POINT = 96 / 72;
const A4_WIDTH_POINTS = 595.3;
const STYLES = `${PAGED_STYLES}
  section.docx { margin: 0 auto 16px; background: ${colorOf('paper', false)}; }`;

/** Word writes its bullets in private code points of symbol fonts, which most machines lack. */
const BULLETS: Record<string, string> = { '\uF0B7': '•', '\uF0A7': '▪', '\uF06C': '●', '\uF06E': '■', '\uF0D8': '➢' };

export async function read(source: PreviewSource) {
  const content = document.createElement('div');
  const options = { inWrapper: false, useBase64URL: true, renderAltChunks: false };
  await renderAsync(await uncompressedPackage(await source.bytes()), content, content, options);

  const pages = [...content.querySelectorAll<HTMLElement>('section.docx')];
  if (!pages.some((page) => page.textContent.trim() || page.querySelector('img, svg, table'))) {
    throw new PreviewFailure('blank');
  }
  for (const style of content.querySelectorAll('style')) {
    style.textContent = style.textContent.replace(/[\uF000-\uF0FF]/g, (symbol) => BULLETS[symbol] ?? '•');
  }
  for (const box of content.querySelectorAll('foreignObject')) liftTextBox(box);
  for (const page of pages) page.style.width ||= `${A4_WIDTH_POINTS}pt`;
  const width = Math.max(...pages.map((page) => Number.parseFloat(page.style.width))) * PX_PER_POINT;
  return (
    <ZoomArea width={width}>
      {(scale) => <DocumentFrame title={source.name} content={content} styles={STYLES} scale={scale} />}
    </ZoomArea>
  );
}

/** The library puts a text box inside its shape, where SVG draws nothing, and leaves a shape without a colour black. */
function liftTextBox(box: SVGForeignObjectElement): void {
  const shape = box.parentElement;
  if (!shape?.matches('rect, ellipse')) return;
  if (!shape.hasAttribute('fill')) shape.setAttribute('fill', 'none');
  shape.after(box);
}
