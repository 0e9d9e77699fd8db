/*
 * Paints a card's diagram onto an opaque canvas and saves that as a PNG file. A light card's own
 * image is used, while a dark card's source is drawn again through the shared render queue.
 * Failures end in the log, so the caller is not told of them.
 */
import { colorOf } from '../../shell/base/theme-tokens.ts';
import { rendererLogger } from '../../shell/host/page-logger.ts';
import { saveBlob } from '../model/save-blob.ts';
import { diagramAddress, sourceOfCard } from './diagram-card.ts';
import { drawDiagram } from './diagram-pass.ts';

const SCALE = 2;
const MAX_SIDE_PX = 4096;

/** Saves the diagram as the light theme shows it, so that it can be read in any document. */
export async function downloadMermaidPng(wrapper: Element): Promise<void> {
  try {
    const image = await lightImageOf(wrapper);
    // An image that is not loaded has no natural size for pngOf to work with.
    const loaded = await image.decode().then(
      () => true,
      () => false,
    );
    if (loaded) saveBlob(await pngOf(image), 'mermaid-diagram.png');
    else rendererLogger.error('[mermaid-download] SVG 图片加载失败');
  } catch (error) {
    rendererLogger.error('[mermaid-download]', error);
  }
}

async function lightImageOf(wrapper: Element): Promise<HTMLImageElement> {
  const shown = wrapper.querySelector('img');
  if (!shown) throw new Error('找不到 SVG 元素');
  const darkCard = wrapper.closest('[data-dark="true"]');
  if (!darkCard) return shown;
  const image = new Image();
  image.src = diagramAddress(await drawDiagram(sourceOfCard(darkCard), false));
  return image;
}

function pngOf(image: HTMLImageElement): Promise<Blob> {
  const { naturalWidth: width, naturalHeight: height } = image;
  // An image of 800 × 600 doubles to 1600 × 1200. One of 3000 × 1000 is held to 4096 / 3000, about
  // 1.37, and becomes 4096 × 1365.
  const scale = Math.min(SCALE, MAX_SIDE_PX / width, MAX_SIDE_PX / height);
  const canvas = new OffscreenCanvas(Math.round(width * scale), Math.round(height * scale));
  const context = canvas.getContext('2d');
  if (!context) throw new Error('No 2D context');
  // Without this ground, the transparent parts of the SVG would stay transparent in the PNG.
  context.fillStyle = colorOf('surface', false);
  context.fillRect(0, 0, canvas.width, canvas.height);
  context.drawImage(image, 0, 0, canvas.width, canvas.height);
  return canvas.convertToBlob({ type: 'image/png' });
}
