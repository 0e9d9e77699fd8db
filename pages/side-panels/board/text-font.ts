import { FONT_FAMILY } from '@excalidraw/excalidraw';
import type { ExcalidrawImperativeAPI } from '@excalidraw/excalidraw/types';

/** The canvas takes Chinese characters from this font when the chosen one has none. */
const CHINESE_FONT = 'Xiaolai';

/**
 * Call this before a text is added. The canvas measures it at once, also when its font has not been loaded yet, and
 * would cut off the ends of lines that turn out to be longer.
 */
export async function loadFontFor(text: string, canvas: ExcalidrawImperativeAPI): Promise<void> {
  const { currentItemFontFamily } = canvas.getAppState();
  const [name] = Object.entries(FONT_FAMILY).find(([, id]) => id === currentItemFontFamily) ?? [CHINESE_FONT];
  await document.fonts.load(`16px "${name}", ${CHINESE_FONT}`, text).catch(() => {
    // The canvas draws the text in a font of the system then.
  });
}
