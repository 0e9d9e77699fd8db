import { colorOf } from '../../shell/base/theme-tokens.ts';
import { fileAddressOf } from './local-pictures.ts';

/** Pixels per CSS pixel that are sharp on any screen. */
const MAX_SCALE = 2;
/** More would hold up the page, and be too large for a mail. */
const MAX_PIXELS = 4_000_000;

/**
 * For the "copy" event: other programs cannot load local pictures, and many show no SVG. So copies that hold their own
 * data take the place of these pictures and of diagrams until the clipboard has been written.
 */
export function copyPictures(): void {
  const selection = window.getSelection();
  if (!selection || selection.isCollapsed) return;
  const images = document.querySelectorAll<HTMLImageElement>('.markdown-view img:not([hidden])');
  const selected = [...images].filter((image) => selection.containsNode(image));
  // All are measured before the first one changes the layout.
  const copies = selected.map(copyOf);
  for (const box of emptyBoxes(selection.getRangeAt(0))) leaveOut(box);
  for (const [index, image] of selected.entries()) {
    const copy = copies[index];
    if (!copy) continue;
    image.before(copy);
    leaveOut(image);
    requestAnimationFrame(() => copy.remove());
  }
}

/** The parts of diagrams that would be copied without their content. */
function emptyBoxes({ endContainer, endOffset }: Range): HTMLElement[] {
  const boxes = [...document.querySelectorAll<HTMLElement>('.mermaid-diagram > details:not([open])')];
  // A triple click selects a paragraph and goes on to the start of the next content.
  const next = endOffset === 0 && endContainer instanceof Element ? endContainer : undefined;
  const isUnselected = next?.matches('.mermaid-svg-wrapper, .mermaid-error-message');
  const card = isUnselected && next?.closest<HTMLElement>('.mermaid-diagram');
  return card ? [...boxes, card] : boxes;
}

function leaveOut(element: HTMLElement): void {
  element.hidden = true;
  // The next frame is drawn after this.
  requestAnimationFrame(() => {
    element.hidden = false;
  });
}

/** Undefined for a picture that is copied as it is. */
function copyOf(image: HTMLImageElement): HTMLImageElement | undefined {
  const { width, height, naturalWidth } = image;
  const diagram = image.closest('.mermaid-diagram');
  const fileAddress = fileAddressOf(image);
  if (!(diagram || fileAddress) || naturalWidth * width * height === 0) return undefined;

  const scale = Math.min(MAX_SCALE, diagram ? MAX_SCALE : naturalWidth / width, Math.sqrt(MAX_PIXELS / width / height));
  const canvas = document.createElement('canvas');
  canvas.width = Math.ceil(width * scale);
  canvas.height = Math.ceil(height * scale);
  const context = canvas.getContext('2d');
  if (diagram && context) {
    context.fillStyle = colorOf('surface', diagram.matches('[data-dark="true"]'));
    context.fillRect(0, 0, canvas.width, canvas.height);
  }
  context?.drawImage(image, 0, 0, canvas.width, canvas.height);
  // Plain text gets the description.
  const alt = diagram?.querySelector(':not([open]) > .card-source')?.textContent ?? image.alt;
  try {
    const src = canvas.toDataURL(/\.jpe?g$/i.test(fileAddress ?? '') ? 'image/jpeg' : 'image/png');
    return Object.assign(image.cloneNode() as HTMLImageElement, { src, alt, width, height });
  } catch {
    // The browser does not give out the pixels of an SVG file that contains HTML.
    return undefined;
  }
}
