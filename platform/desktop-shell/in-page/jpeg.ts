import { decodeImage } from './base64.ts';

/** Both images as base64; `quality` from 0 to 100. */
export async function toJpeg(image: string, quality: number): Promise<string> {
  const picture = await decodeImage(image);
  const canvas = document.createElement('canvas');
  canvas.width = picture.width;
  canvas.height = picture.height;
  const context = canvas.getContext('2d');
  if (!context) throw new Error('The image is too large.');
  // Fill the background, because transparent parts would become black.
  context.fillStyle = 'white';
  context.fillRect(0, 0, picture.width, picture.height);
  context.drawImage(picture, 0, 0);
  return canvas.toDataURL('image/jpeg', quality / 100).replace(/^.*?,/, '');
}
