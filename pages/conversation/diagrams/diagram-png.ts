import { rendererLogger } from '../../shell/host/page-logger.ts';
import { saveBlob } from '../model/save-blob.ts';

const SCALE = 2;
const MAX_SIDE_PX = 4096;

export async function downloadMermaidPng(wrapper: Element): Promise<void> {
  try {
    const image = wrapper.querySelector('img');
    if (!image) throw new Error('找不到 SVG 元素');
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

function pngOf(image: HTMLImageElement): Promise<Blob> {
  const { naturalWidth: width, naturalHeight: height } = image;
  const scale = Math.min(SCALE, MAX_SIDE_PX / width, MAX_SIDE_PX / height);
  const canvas = new OffscreenCanvas(Math.round(width * scale), Math.round(height * scale));
  canvas.getContext('2d')?.drawImage(image, 0, 0, canvas.width, canvas.height);
  return canvas.convertToBlob({ type: 'image/png' });
}
