import { Minus, Plus } from 'lucide-react';
import { type ReactNode, useLayoutEffect, useRef, useState } from 'react';
import { useTranslation } from '../../../shell/base/translation.ts';
import { IconButton } from '../../../shell/kit/icon-button.tsx';

/** Around the content, on each side. */
export const MARGIN_PX = 12;
const SCROLL_BAR_PX = 12;
const STEP = 1.25;
const MIN_STEPS = -4;
const MAX_STEPS = 10;

interface ZoomAreaProps {
  /** The content's size at 100 %. With a height, all of the content fits at first; without one, its width. */
  width: number;
  height?: number;
  /** How far small content is enlarged to fit. */
  maxFit?: number;
  children(scale: number): ReactNode;
}

/** Fits pages or a picture into the pane, and lets the user zoom. The content scrolls in its own area. */
export function ZoomArea({ width, height, maxFit = 1, children }: ZoomAreaProps) {
  const { t } = useTranslation();
  const area = useRef<HTMLDivElement>(null);
  const [room, setRoom] = useState<{ width: number; height: number }>();
  const [steps, setSteps] = useState(0);
  useLayoutEffect(() => {
    const observer = new ResizeObserver(([entry]) => entry?.contentRect.width && setRoom(entry.contentRect));
    if (area.current) observer.observe(area.current);
    return () => observer.disconnect();
  }, []);

  const fitOf = (available: number, needed: number) => Math.max(1, available - 2 * MARGIN_PX - SCROLL_BAR_PX) / needed;
  const fit = room && Math.min(maxFit, fitOf(room.width, width), height ? fitOf(room.height, height) : maxFit);
  const scale = fit && fit * STEP ** steps;
  return (
    <div ref={area} className="group/zoom relative h-full bg-surface-3">
      {scale && children(scale)}
      <div className="absolute right-4 bottom-4 flex items-center rounded-8 bg-raised p-0.5 opacity-0 shadow-floating transition-opacity group-hover/zoom:opacity-100 has-focus-visible:opacity-100">
        <IconButton
          size={28}
          title={t('filePreview.zoomOut')}
          disabled={steps === MIN_STEPS}
          onClick={() => setSteps(steps - 1)}
        >
          <Minus size={14} />
        </IconButton>
        <button
          type="button"
          title={t('filePreview.zoomToFit')}
          onClick={() => setSteps(0)}
          className="h-7 min-w-11 rounded-6 px-1 text-cap text-ink-2 tabular-nums hover:bg-hover"
        >
          {Math.round((scale ?? 1) * 100)}%
        </button>
        <IconButton
          size={28}
          title={t('filePreview.zoomIn')}
          disabled={steps === MAX_STEPS}
          onClick={() => setSteps(steps + 1)}
        >
          <Plus size={14} />
        </IconButton>
      </div>
    </div>
  );
}
