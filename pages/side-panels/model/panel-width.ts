/** In pixels. */
export const sidePanelMinWidth = 280;

/** In pixels. In a window too narrow for both, the conversation gives way. */
export const conversationMinWidth = 400;

const SIDE_PANEL_MAX_WIDTH = 800;
const DEFAULT_WIDTH = 420;
const WIDTH_KEY = 'halden.filesPanel.width';

/** The width that the side panel takes when the user drags it to `width`. */
export function clampSidePanelWidth(width: number, windowWidth: number): number {
  const widest = Math.min(SIDE_PANEL_MAX_WIDTH, windowWidth - conversationMinWidth);
  return Math.max(sidePanelMinWidth, Math.min(widest, Math.round(width)));
}

/** Whether the panel would leave the conversation too little room to be used. It then takes the whole window. */
export function isTooNarrowForBoth(windowWidth: number): boolean {
  return windowWidth < 2 * sidePanelMinWidth;
}

export function readStoredWidth(): number {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(WIDTH_KEY) ?? 'null');
    return typeof stored === 'number' ? stored : DEFAULT_WIDTH;
  } catch {
    return DEFAULT_WIDTH;
  }
}

export function storeWidth(width: number): void {
  try {
    localStorage.setItem(WIDTH_KEY, JSON.stringify(width));
  } catch {
    // With a full storage the width lasts until the page is closed.
  }
}
