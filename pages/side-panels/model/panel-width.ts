/** In pixels. */
export const sidePanelMinWidth = 280;

/** In pixels. In a window too narrow for both, the conversation gives way. */
export const conversationMinWidth = 400;

/** In pixels. */
export const SIDE_PANEL_DEFAULT_WIDTH = 420;

const SIDE_PANEL_MAX_WIDTH = 800;

/** The width that the side panel takes when the user drags it to `width`. */
export function clampSidePanelWidth(width: number, windowWidth: number): number {
  const widest = Math.min(SIDE_PANEL_MAX_WIDTH, windowWidth - conversationMinWidth);
  return Math.max(sidePanelMinWidth, Math.min(widest, Math.round(width)));
}

/** Whether the panel would leave the conversation too little room to be used. It then takes the whole window. */
export function isTooNarrowForBoth(windowWidth: number): boolean {
  return windowWidth < 2 * sidePanelMinWidth;
}
