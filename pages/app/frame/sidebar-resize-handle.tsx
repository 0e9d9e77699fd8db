import { useEffect, useEffectEvent, useState } from 'react';
import { cn } from '../../shell/base/class-names.ts';
import { SIDEBAR_MIN_WIDTH, useLayout } from '../../shell/state/layout-state.tsx';

/** The strip along the sidebar's right edge. Dragging it sets the width, a double-click the smallest one. */
export function SidebarResizeHandle() {
  const { sidebarWidth, setSidebarWidth } = useLayout();
  const [drag, setDrag] = useState<{ startX: number; startWidth: number } | null>(null);
  const resize = useEffectEvent(setSidebarWidth);

  useEffect(() => {
    if (!drag) return;
    const dragging = new AbortController();
    const { signal } = dragging;
    window.addEventListener('mousemove', ({ clientX }) => resize(drag.startWidth + clientX - drag.startX), { signal });
    window.addEventListener('mouseup', () => setDrag(null), { signal });
    return () => dragging.abort();
  }, [drag]);

  return (
    <div
      aria-hidden="true"
      data-sidebar-resize-handle
      className={cn(
        'no-drag absolute inset-y-0 -right-0.75 z-30 w-1.25 cursor-col-resize',
        'before:absolute before:inset-y-0 before:left-0.5 before:w-px before:transition-colors hover:before:bg-accent',
        // It covers the whole window while it is dragged: the cursor stays, and no frame takes the mouse's events.
        drag && 'after:fixed after:inset-0',
      )}
      onMouseDown={(event) => {
        if (event.button !== 0) return;
        event.preventDefault();
        setDrag({ startX: event.clientX, startWidth: sidebarWidth });
      }}
      onDoubleClick={() => setSidebarWidth(SIDEBAR_MIN_WIDTH)}
    />
  );
}
