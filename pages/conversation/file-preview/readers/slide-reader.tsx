/*
 * Turns a presentation into a zoomable preview. The bytes are prepared as a deck, rendered to
 * markup and parsed into an element, which a frame then shows at the current zoom scale. A deck
 * that renders only in part is still shown, with a notice of how many slides are absent.
 */
import { useTranslation } from '../../../shell/base/translation.ts';
import { parseForeignHtml } from '../formats/foreign-html.ts';
import { PreviewFailure } from '../formats/preview-failure.ts';
import { prepareDeck } from '../formats/slide-deck.ts';
import { renderSlides } from '../formats/slide-renderer.ts';
import { DocumentFrame, PAGED_STYLES } from '../parts/document-frame.tsx';
import { PreviewNotice } from '../parts/preview-notice.tsx';
import { ZoomArea } from '../parts/zoom-area.tsx';
import type { PreviewSource } from '../preview-source.ts';

/**
 * The renderer and the zoom area share this width, so the fitted scale matches the slides as
 * drawn.
 */
const SLIDE_WIDTH_PX = 960;
const STYLES = `${PAGED_STYLES}
  body { font-family: "PingFang SC", "Microsoft YaHei", "Noto Sans CJK SC", sans-serif; }`;

export async function read(source: PreviewSource) {
  const deck = await prepareDeck(await source.bytes());
  const slides = parseForeignHtml(await renderSlides(deck, SLIDE_WIDTH_PX, source.signal));
  // Each rendered slide is counted by its wrapper: 12 slide paths with 9 wrappers leave 3 missing.
  const count = slides.querySelectorAll('.pptx-preview-slide-wrapper').length;
  if (count === 0) throw new PreviewFailure('blank');
  // The library stops without an error at a slide that it cannot read.
  return <DeckView key="deck" name={source.name} slides={slides} missing={deck.slidePaths.length - count} />;
}

function DeckView({ name, slides, missing }: { name: string; slides: Element; missing: number }) {
  const { t } = useTranslation();
  return (
    <div className="flex h-full flex-col">
      <div className="min-h-0 flex-1">
        <ZoomArea width={SLIDE_WIDTH_PX} maxFit={1.5}>
          {(scale) => <DocumentFrame title={name} content={slides} styles={STYLES} scale={scale} keepsPlace />}
        </ZoomArea>
      </div>
      {missing > 0 && <PreviewNotice>{t('filePreview.slidesMissing', { n: missing })}</PreviewNotice>}
    </div>
  );
}
