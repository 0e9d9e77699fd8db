import { type KeyboardEvent, type PointerEvent, useEffect, useRef, useState } from 'react';
import { cn } from '../../shell/base/class-names.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { dispatchWindowEvent } from '../../shell/base/window-events.ts';
import { startPointerDrag } from '../browser/pointer-drag.ts';
import { clampSidePanelWidth, sidePanelMinWidth } from '../model/panel-width.ts';

const KEY_STEPS: Record<string, number> = { ArrowLeft: 16, ArrowRight: -16 };

/** The handle on the left edge of its parent. Dragging it to the left widens the panel. */
export function PanelResizeHandle({ width, onResize }: { width: number; onResize(width: number): void }) {
  const { t } = useTranslation();
  const [dragging, setDragging] = useState(false);
  const endDrag = useRef<() => void>(undefined);
  useEffect(() => () => endDrag.current?.(), []);

  /** In a narrow window the panel is drawn narrower than its stored width, and a change must start from there. */
  const drawnWidth = (handle: HTMLElement) => Math.min(width, handle.parentElement?.offsetWidth || width);
  const resize = (wanted: number) => onResize(clampSidePanelWidth(wanted, window.innerWidth));

  function onPointerDown(press: PointerEvent<HTMLElement>): void {
    if (dragging || press.button !== 0) return;
    const startWidth = drawnWidth(press.currentTarget);
    setDragging(true);
    dispatchWindowEvent('panel-resize:start');
    endDrag.current = startPointerDrag(press, {
      cursor: 'col-resize',
      onMove: (offsetX) => resize(startWidth - offsetX),
      onEnd() {
        setDragging(false);
        dispatchWindowEvent('panel-resize:end');
      },
    });
  }

  function onKeyDown({ key, currentTarget }: KeyboardEvent<HTMLElement>): void {
    const step = KEY_STEPS[key];
    if (step) resize(drawnWidth(currentTarget) + step);
  }

  return (
    // biome-ignore lint/a11y/useSemanticElements: a rule cannot hold the line that shows the drag.
    <div
      role="separator"
      aria-orientation="vertical"
      aria-label={t('halden.workPanel.resize')}
      aria-valuenow={width}
      aria-valuemin={sidePanelMinWidth}
      aria-valuemax={clampSidePanelWidth(Number.POSITIVE_INFINITY, window.innerWidth)}
      tabIndex={0}
      className="group no-drag absolute inset-y-0 -left-1.5 z-20 flex w-3 cursor-col-resize touch-none justify-center outline-none"
      onPointerDown={onPointerDown}
      onKeyDown={onKeyDown}
    >
      <div
        className={cn(
          'w-0.75 transition-colors group-focus-visible:bg-accent',
          dragging ? 'bg-accent' : 'group-hover:bg-line-2',
        )}
      />
    </div>
  );
}
