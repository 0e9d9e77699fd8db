import { fieldsOf } from '@velmor/shared/is-record';
import library from 'pptx-preview/dist/pptx-preview.umd.js?raw';
import type { SlideDeck } from './slide-deck.ts';
import sandboxScript from './slide-sandbox.js?raw';

/**
 * A deck's slides as HTML, which is still foreign. The library writes the text of slides into elements as HTML, so it
 * runs in a frame that has no origin, no inline handlers and no network.
 */
export async function renderSlides(deck: SlideDeck, width: number, signal: AbortSignal): Promise<string> {
  signal.throwIfAborted();
  const nonce = crypto.randomUUID();
  const policy = `default-src 'none'; script-src 'nonce-${nonce}'; style-src 'unsafe-inline'; img-src data:`;
  const frame = document.createElement('iframe');
  frame.hidden = true;
  frame.sandbox.add('allow-scripts');
  frame.srcdoc = `<!doctype html><meta http-equiv="Content-Security-Policy" content="${policy}">
    <script nonce="${nonce}">${sandboxScript}</script>`;
  const { port1, port2 } = new MessageChannel();
  try {
    const { data } = await new Promise<MessageEvent>((resolve, reject) => {
      signal.addEventListener('abort', () => reject(signal.reason));
      port1.onmessage = resolve;
      frame.onload = () => frame.contentWindow?.postMessage({ library, deck, width }, '*', [port2]);
      document.body.append(frame);
    });
    const { html, error } = fieldsOf(data);
    if (typeof html !== 'string') throw new Error(String(error));
    return html;
  } finally {
    port1.close();
    frame.remove();
  }
}
