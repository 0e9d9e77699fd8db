/*
 * Draws the row of page tabs and keeps the shown tab in view. Sizes and scroll position are read
 * from the DOM and reduced to two flags, which say whether there is more to see on the left and on
 * the right. Scrolling measures again, while a change of the pages, of the shown page or of the
 * strip's size first brings the shown tab into view and then measures. The tabs hold no state of
 * their own and hand clicks to the owner, who activates or closes the page.
 */
import { ChevronLeft, ChevronRight, FileText, Folder, Globe, Package, Presentation, X } from 'lucide-react';
import { type MouseEvent, useEffect, useRef, useState } from 'react';
import { cn } from '../../shell/base/class-names.ts';
import { useStableCallback } from '../../shell/base/stable-callback.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { IconButton } from '../../shell/kit/icon-button.tsx';
import { ALL_FILES_TITLE, ARTIFACTS_TITLE, type SidePanelPage } from '../model/side-panel-page.ts';

const ARROW_STEP = 160;
/** What the user types after a click on an arrow belongs to the field or the web page they were in. */
const keepFocus = (event: MouseEvent) => event.preventDefault();
/**
 * The keys are the page types by which `PageTabButton` looks up its icon, so a new type needs an
 * entry here.
 */
const ICONS = { files: Folder, artifact: FileText, 'artifact-list': Package, browser: Globe, board: Presentation };

interface PageStripProps {
  pages: readonly SidePanelPage[];
  shownId: string | undefined;
  onActivate(page: SidePanelPage): void;
  onClose(page: SidePanelPage): void;
}

/** The panel's tabs. When they do not fit, they scroll between two arrows. */
export function PageStrip({ pages, shownId, onActivate, onClose }: PageStripProps) {
  const { t } = useTranslation();
  const frame = useRef<HTMLElement>(null);
  const strip = useRef<HTMLDivElement>(null);
  const [arrows, setArrows] = useState({ left: false, right: false });

  // With 500 of tabs in a frame of 400, the tabs overflow. At position 0 in a strip of 352 there
  // is nothing on the left, and 0 + 352 < 499 leaves more on the right. At position 148 the sum is
  // 500, so the right side is done.
  const measure = useStableCallback(() => {
    if (!strip.current || !frame.current) return;
    const { scrollLeft, scrollWidth, clientWidth } = strip.current;
    // Measured against the frame, or the arrows would keep themselves in place by the room that they take.
    const overflows = scrollWidth > frame.current.clientWidth + 1;
    // Scroll positions can be fractions while the widths are rounded, so a difference of one pixel
    // counts as the end.
    const left = overflows && scrollLeft > 1;
    const right = overflows && scrollLeft + clientWidth < scrollWidth - 1;
    // This runs on each scroll event. A new object would render the strip again even with equal
    // flags, so it is set just on a change.
    if (left !== arrows.left || right !== arrows.right) setArrows({ left, right });
  });
  const revealShown = useStableCallback(() => {
    // The mark sits on the inner button. Its parent is the whole tab, so the close button comes
    // into view as well.
    const tab = strip.current?.querySelector('[aria-current]')?.parentElement;
    tab?.scrollIntoView({ block: 'nearest', inline: 'nearest', behavior: 'smooth' });
    // A tab that is already in view causes no scroll event, so the arrows are measured here too.
    measure();
  });

  // biome-ignore lint/correctness/useExhaustiveDependencies: these two move the shown tab.
  useEffect(revealShown, [pages, shownId]);
  useEffect(() => {
    const element = strip.current;
    if (!element) return;
    const scrollSideways = (event: WheelEvent) => {
      // A mostly sideways movement is left to the browser. A plain wheel turn of 100 down moves
      // the tabs by 100 to the right.
      if (Math.abs(event.deltaY) <= Math.abs(event.deltaX)) return;
      event.preventDefault();
      element.scrollLeft += event.deltaY;
    };
    // A strip that becomes narrower could cut off the shown tab, so a change of size reveals it
    // again and does not merely measure.
    const sizes = new ResizeObserver(revealShown);
    sizes.observe(element);
    // `preventDefault` has no effect in a passive listener, and React registers its own wheel
    // listeners as passive. So this one is added by hand.
    element.addEventListener('wheel', scrollSideways, { passive: false });
    return () => {
      sizes.disconnect();
      element.removeEventListener('wheel', scrollSideways);
    };
  }, [revealShown]);

  // Both arrows come and go together, and the one at its end is disabled. So the tabs do not shift
  // when an end is reached.
  const scrolls = arrows.left || arrows.right;
  const scrollBy = (left: number) => strip.current?.scrollBy({ left, behavior: 'smooth' });
  return (
    <nav ref={frame} aria-label={t('halden.workPanel.pages')} className="no-drag flex min-w-0 items-center">
      {scrolls && (
        <IconButton
          size={24}
          title={t('halden.workPanel.scrollTabsLeft')}
          disabled={!arrows.left}
          onMouseDown={keepFocus}
          onClick={() => scrollBy(-ARROW_STEP)}
        >
          <ChevronLeft size={14} />
        </IconButton>
      )}
      <div ref={strip} className="flex min-w-0 gap-0.5 overflow-x-auto [scrollbar-width:none]" onScroll={measure}>
        {pages.map((page) => (
          <PageTabButton key={page.id} {...{ page, onActivate, onClose }} shown={page.id === shownId} />
        ))}
      </div>
      {scrolls && (
        <IconButton
          size={24}
          title={t('halden.workPanel.scrollTabsRight')}
          disabled={!arrows.right}
          onMouseDown={keepFocus}
          onClick={() => scrollBy(ARROW_STEP)}
        >
          <ChevronRight size={14} />
        </IconButton>
      )}
    </nav>
  );
}

interface PageTabButtonProps extends Pick<PageStripProps, 'onActivate' | 'onClose'> {
  page: SidePanelPage;
  shown: boolean;
}

function PageTabButton({ page, shown, onActivate, onClose }: PageTabButtonProps) {
  const { t } = useTranslation();
  const { type, title } = page;
  const Icon = ICONS[type];
  // These two titles are translation keys, while other titles are shown as they are. An empty
  // title gets the label of a new tab.
  const isKey = title === ALL_FILES_TITLE || title === ARTIFACTS_TITLE;
  const label = isKey ? t(title) : title || t('halden.browser.newTab');
  return (
    <div
      className={cn(
        'group flex h-8 max-w-45 shrink-0 items-center rounded-6 pr-1 transition-colors',
        shown ? 'bg-selected text-ink-1' : 'text-ink-2 hover:bg-hover',
      )}
    >
      <button
        type="button"
        title={label}
        aria-current={shown ? 'page' : undefined}
        className="flex h-full min-w-0 items-center gap-1.5 rounded-6 pr-0.5 pl-2.5 text-row -outline-offset-2"
        onClick={() => onActivate(page)}
      >
        <Icon size={14} className="shrink-0 text-ink-2" />
        <span className="truncate [text-autospace:no-autospace]">{label}</span>
      </button>
      <IconButton
        size={24}
        title={t('halden.workPanel.closePage', { title: label })}
        tabIndex={shown ? 0 : -1}
        // The place closes the page also on the other tabs, so the icon shows before the pointer reaches it.
        className={cn('size-5 text-ink-3 -outline-offset-2', !shown && 'opacity-0 group-hover:opacity-100')}
        onClick={() => onClose(page)}
      >
        <X size={12} />
      </IconButton>
    </div>
  );
}
