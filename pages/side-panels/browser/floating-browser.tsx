import { ExternalLink, X } from 'lucide-react';
import { type PointerEvent, type RefObject, useEffect, useRef } from 'react';
import { useTranslation } from '../../shell/base/translation.ts';
import { IconButton } from '../../shell/kit/icon-button.tsx';
import { Spinner } from '../../shell/kit/spinner.tsx';
import { shownAddress } from '../model/browser/browser-address.ts';
import {
  clampFloatingRect,
  floatingBounds,
  positionOf,
  type Rect,
  TITLE_BAR_HEIGHT,
} from '../model/browser/floating-rect.ts';
import { startPointerDrag } from './pointer-drag.ts';

/** A press that moves no further is a click. */
const CLICK_TOLERANCE = 5;

export interface FloatingBrowserProps {
  rect: Rect;
  /** At the end of a drag. */
  onRectChange(rect: Rect): void;
  /** At every step of a drag, which draws nothing anew. */
  onDragMove(rect: Rect): void;
  url: string;
  isLoading: boolean;
  onClickReturn(): void;
  onClose(): void;
  /** The window stays within this element, and `rect` is relative to the outer one. */
  sessionAreaRef: RefObject<HTMLElement | null>;
  outerRef: RefObject<HTMLElement | null>;
}

/**
 * The frame of the small window in which the user watches the agent. The browser host is placed below its title bar.
 */
export function FloatingBrowser(props: FloatingBrowserProps) {
  const { rect, url, isLoading, onDragMove, onClickReturn, sessionAreaRef, outerRef } = props;
  const { t } = useTranslation();
  const frame = useRef<HTMLElement>(null);
  const endDrag = useRef<() => void>(undefined);
  useEffect(() => () => endDrag.current?.(), []);

  function onPointerDown(press: PointerEvent<HTMLElement>): void {
    if (press.button !== 0) return;
    let moved: Rect | null = null;
    endDrag.current = startPointerDrag(press, {
      cursor: 'grabbing',
      onMove(offsetX, offsetY) {
        if (!moved && Math.max(Math.abs(offsetX), Math.abs(offsetY)) <= CLICK_TOLERANCE) return;
        if (!sessionAreaRef.current || !outerRef.current || !frame.current) return;
        const bounds = floatingBounds(sessionAreaRef.current, outerRef.current);
        moved = clampFloatingRect({ ...rect, x: rect.x + offsetX, y: rect.y + offsetY }, bounds);
        Object.assign(frame.current.style, positionOf(moved));
        onDragMove(moved);
      },
      onEnd(released) {
        if (moved) props.onRectChange(moved);
        else if (released) onClickReturn();
      },
    });
  }

  return (
    <section
      ref={frame}
      aria-label={t('halden.browser.title')}
      style={positionOf(rect)}
      className="no-drag unzoomed-content absolute z-20 animate-fade-in overflow-hidden rounded-12 bg-raised shadow-floating"
    >
      <div style={{ height: TITLE_BAR_HEIGHT }} className="flex items-center border-line border-b pr-1">
        <button
          type="button"
          title={t('halden.browser.floating.clickToExpand')}
          className="flex h-full min-w-0 flex-1 cursor-grab touch-none items-center gap-1.5 rounded-tl-12 pr-1.5 pl-3 text-cap text-ink-3 -outline-offset-2 active:cursor-grabbing"
          onPointerDown={onPointerDown}
          // Handles clicks by keyboard. Clicks by pointer are distinguished from drags above.
          onClick={({ detail }) => detail === 0 && onClickReturn()}
        >
          {isLoading && <Spinner size={12} />}
          <span className="flex-1 truncate text-left text-ink-2">{shownAddress(url) || 'about:blank'}</span>
          <ExternalLink size={12} className="shrink-0" />
          <span className="shrink-0">{t('halden.browser.floating.expand')}</span>
        </button>
        <IconButton size={24} title={t('halden.browser.floating.close')} onClick={props.onClose}>
          <X size={14} />
        </IconButton>
      </div>
    </section>
  );
}
