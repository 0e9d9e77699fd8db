const QUALITY = 0.9;

/**
 * Draws a picture in another size. The result is a JPEG, unless the picture has transparent places.
 * @param transparentType The format for such a picture.
 */
export function scaledPicture(
  bitmap: ImageBitmap,
  scale: number,
  transparentType: 'image/png' | 'image/webp',
): Promise<Blob> {
  const [width, height] = [bitmap.width, bitmap.height].map((length) => Math.max(1, Math.round(length * scale)));
  const canvas = new OffscreenCanvas(width ?? 1, height ?? 1);
  const context = canvas.getContext('2d');
  if (!context) throw new Error('No canvas');
  context.imageSmoothingQuality = 'high';
  context.drawImage(bitmap, 0, 0, canvas.width, canvas.height);
  const type = isOpaque(context.getImageData(0, 0, canvas.width, canvas.height)) ? 'image/jpeg' : transparentType;
  return canvas.convertToBlob({ type, quality: QUALITY });
}

function isOpaque({ data }: ImageData): boolean {
  for (let alpha = 3; alpha < data.length; alpha += 4) if (data[alpha] !== 255) return false;
  return true;
}
