/** The maximum number of arguments in one function call. */
const PIECE_BYTES = 0x8000;

export function toBase64(bytes: Uint8Array): string {
  let text = '';
  // 70000 bytes take three rounds, of 32768, 32768 and 4464. The text is encoded only when whole,
  // as encoding each piece would put padding in the middle.
  for (let start = 0; start < bytes.length; start += PIECE_BYTES) {
    text += Reflect.apply(String.fromCharCode, null, bytes.subarray(start, start + PIECE_BYTES));
  }
  return btoa(text);
}

export function decodeImage(base64: string): Promise<ImageBitmap> {
  return createImageBitmap(blobOf(base64));
}

export function blobOf(base64: string, type?: string): Blob {
  const text = atob(base64);
  const bytes = new Uint8Array(text.length);
  // `atob` gives one character per byte, so each code fits.
  for (let index = 0; index < text.length; index += 1) bytes[index] = text.charCodeAt(index);
  return new Blob([bytes], { type });
}
