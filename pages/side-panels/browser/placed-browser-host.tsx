/*
 * Turns the side panel's state and a rectangle into the place and the props of one BrowserHost. A
 * null rect hides the wrapper and passes `visible` as false, but the host stays mounted, so the
 * views of its tabs are not removed.
 */
import { memo, type Ref } from 'react';
import { cn } from '../../shell/base/class-names.ts';
import { positionOf, type Rect } from '../model/browser/floating-rect.ts';
import { activeTabOf } from '../model/browser/panel-tabs.ts';
import type { SidePanelState } from '../model/side-panel-store.ts';
import { BrowserHost } from './browser-host.tsx';

interface PlacedBrowserHostProps {
  ref: Ref<HTMLDivElement>;
  state: SidePanelState;
  /** Null while the browser is not shown. */
  rect: Rect | null;
  /**
   * Also decides who may use the page: true makes `interactive` false, and TabView then leaves
   * even the shown page inert.
   */
  floating: boolean;
}

/** The browser host, laid over the work panel's slot or the floating window. */
export const PlacedBrowserHost = memo(function PlacedBrowserHost({
  ref,
  state,
  rect,
  floating,
}: PlacedBrowserHostProps) {
  return (
    <div
      ref={ref}
      hidden={!rect}
      style={rect ? positionOf(rect) : undefined}
      className={cn('unzoomed-content absolute overflow-hidden', floating && 'z-20 rounded-b-12')}
    >
      <BrowserHost
        {...state.scope}
        visible={rect !== null}
        interactive={!floating}
        isLoading={activeTabOf(state)?.isLoading ?? false}
        rect={rect}
        surfaceMode={state.surfaceMode}
        surfaceTabs={state.surfaceTabs}
        activeTabId={state.activeBrowserTabId}
      />
    </div>
  );
});
