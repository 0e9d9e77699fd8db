import type { ZoomFactors } from '@velmor/shared/actions/window';
import { useEffect, useLayoutEffect, useState } from 'react';
import { useHubEvent } from '../host/hub-event.ts';
import { callHost, SILENT } from '../host/page-bridge.ts';

type Zoom = Pick<ZoomFactors, 'factor' | 'contentFactor'>;

const NO_ZOOM: Zoom = { factor: 1, contentFactor: 1 };

/** Follows the window's zoom, and publishes the shell's part of it as the style variable "--velmor-zoom-ratio". */
export function useWindowZoom(): Zoom {
  const [told, setTold] = useState<Zoom | null>(null);

  useHubEvent('window:zoomFactorChanged', setTold);
  useEffect(() => {
    // A change that arrived meanwhile is newer than this answer.
    void callHost('window:getZoomFactor', {}, SILENT).then(({ data }) => setTold((changed) => changed ?? data));
  }, []);
  useEffect(() => {
    if (told) document.documentElement.style.setProperty('--velmor-zoom-ratio', String(told.factor));
  }, [told]);

  return told ?? NO_ZOOM;
}

/** Undoes the zoom while the view is shown, for a view that exactly fills a window of a fixed size. */
export function useUnzoomedWindow(): void {
  useWindowZoom();
  useLayoutEffect(() => {
    document.body.classList.add('unzoomed');
    return () => document.body.classList.remove('unzoomed');
  }, []);
}
