import { parseForeignHtml } from '../formats/foreign-html.ts';
import { uncompressedPackage } from '../formats/office-package.ts';
import { PreviewFailure } from '../formats/preview-failure.ts';
import { renderSlides } from '../formats/slide-renderer.ts';
import { DocumentFrame, PAGED_STYLES } from '../parts/document-frame.tsx';
import { ZoomArea } from '../parts/zoom-area.tsx';
import type { PreviewSource } from '../preview-source.ts';

const SLIDE_WIDTH_PX = 960;
const STYLES = `${PAGED_STYLES}
  body { font-family: "PingFang SC", "Microsoft YaHei", "Noto Sans CJK SC", sans-serif; }`;

export async function read(source: PreviewSource) {
  const deck = await uncompressedPackage(await source.bytes());
  const content = parseForeignHtml(await renderSlides(deck, SLIDE_WIDTH_PX, source.signal));
  if (content.childElementCount === 0) throw new PreviewFailure('blank');
  return (
    <ZoomArea width={SLIDE_WIDTH_PX} maxFit={1.5}>
      {(scale) => <DocumentFrame title={source.name} content={content} styles={STYLES} scale={scale} />}
    </ZoomArea>
  );
}
