/** @public In pixels. */
export const sidePanelMinWidth = 280;

/** @public In pixels. In a window too narrow for both, the conversation gives way. */
export const conversationMinWidth = 400;

const SIDE_PANEL_MAX_WIDTH = 800;

/** @public The width that the side panel takes when the user drags it to `width`. */
export function clampSidePanelWidth(width: number, windowWidth: number): number {
  const widest = Math.min(SIDE_PANEL_MAX_WIDTH, windowWidth - conversationMinWidth);
  return Math.max(sidePanelMinWidth, Math.min(widest, Math.round(width)));
}
