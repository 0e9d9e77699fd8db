const DRAWING_SETTING = /^(?:viewBackgroundColor|grid.+|objectsSnapModeEnabled|currentItem.+|zoom|scroll[XY])$/;

/**
 * The stored settings that the canvas gets back and that an export holds. A save during a stroke also stores the
 * unfinished stroke, open dialogs and the size of the window. With those, the canvas would continue the stroke when it
 * starts. A save while a text is edited stores its earlier words.
 */
export function drawingSettings(appState: Readonly<Record<string, unknown>>): Record<string, unknown> {
  return Object.fromEntries(Object.entries(appState).filter(([key]) => DRAWING_SETTING.test(key)));
}
