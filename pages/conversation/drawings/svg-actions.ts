import { eventHub } from '../../shell/host/event-hub.ts';
import { rendererLogger } from '../../shell/host/page-logger.ts';
import { saveBlob } from '../model/save-blob.ts';
import { unscopedRules } from '../model/svg-styles.ts';
import { drawingHtml } from './drawing-html.ts';

/** Saves the drawing that is shown in the container. */
export function downloadSvgFile(container: Element, filename = 'velmor-diagram.svg'): void {
  const svg = copyOfDrawing(container);
  if (!svg) return;
  try {
    for (const style of svg.querySelectorAll('style')) style.textContent = unscopedRules(style.textContent);
    saveBlob(new Blob([new XMLSerializer().serializeToString(svg)], { type: 'image/svg+xml;charset=utf-8' }), filename);
  } catch (error) {
    rendererLogger.error('[svg-download]', error);
  }
}

/** Shows the container's drawing over the whole window, until its button, the backdrop or Escape closes it. */
export function SvgZoomOverlay(container: Element, closeLabel = 'Close preview'): void {
  const svg = copyOfDrawing(container);
  if (!svg) return;
  svg.removeAttribute('width');
  svg.removeAttribute('height');

  const overlay = document.createElement('dialog');
  overlay.className = 'velmor-svg-preview';
  overlay.innerHTML = `<div class="velmor-svg-preview-panel"><button type="button">×</button>${drawingHtml(
    new XMLSerializer().serializeToString(svg),
  )}</div>`;
  const closeButton = overlay.querySelector('button');
  closeButton?.setAttribute('aria-label', closeLabel);
  overlay.addEventListener('click', ({ target }) => {
    if (target === overlay || target === closeButton) overlay.close();
  });
  // The dialog closes itself on Escape. Hide the key from the page's handlers, one of which would reject a question.
  overlay.addEventListener('keydown', (event) => event.stopPropagation());
  // It would stay in front of the new chat, and take its letters.
  const close = () => overlay.close();
  eventHub.on('window:newChat', close);
  overlay.addEventListener('close', () => {
    eventHub.off('window:newChat', close);
    overlay.remove();
  });
  document.body.append(overlay);
  overlay.showModal();
}

function copyOfDrawing(container: Element): SVGSVGElement | undefined {
  const svg = container.querySelector('svg');
  return svg ? document.importNode(svg, true) : undefined;
}
