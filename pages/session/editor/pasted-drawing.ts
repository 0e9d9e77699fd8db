import { isRecord } from '@velmor/shared/is-record';
import { COPIED_DRAWING, copiedDrawing } from '../../side-panels/model/board/copied-drawing.ts';

const BASE64_ADDRESS = /^data:([^;,]+);base64,/;

/** The copied text, and the pictures of a selection that was copied on a board. */
export function textAndPictures(copied: DataTransfer): { text: string; pictures: File[] } {
  const text = copied.getData('text/plain');
  const drawing = copiedDrawing(copied);
  return drawing ? { text, pictures: separatePictures(drawing).pictures } : separatePictures(text);
}

/** Takes the pictures out of a copied drawing. Their data would make the text too long, and no model could read it. */
function separatePictures(text: string): { text: string; pictures: File[] } {
  const unchanged = { text, pictures: [] };
  if (!text.startsWith(COPIED_DRAWING)) return unchanged;
  try {
    const { files, ...drawing } = JSON.parse(text);
    if (!isRecord(files)) return unchanged;
    return { text: JSON.stringify(drawing), pictures: Object.values(files).map(pictureOf) };
  } catch {
    // Not the canvas's own text
    return unchanged;
  }
}

function pictureOf(file: unknown): File {
  const address = isRecord(file) ? String(file.dataURL) : '';
  const [start = '', type] = BASE64_ADDRESS.exec(address) ?? [];
  const bytes = Uint8Array.from(atob(address.slice(start.length)), (character) => character.charCodeAt(0));
  return new File([bytes], '', { type });
}
