import { PreviewFailure } from './preview-failure.ts';

const MAX_EMBEDDED_BYTES = 64 * 1024 * 1024;

/** The pictures of one document. Each use is a copy, so a small file that repeats one could fill the memory. */
export class EmbeddedPictures {
  private embeddedBytes = 0;

  /** A data address. An object address has the app's origin, and a foreign SVG opened under it could run scripts. */
  addressOf(content: Blob): Promise<string> {
    return new Promise((resolve, reject) => {
      this.embeddedBytes += content.size;
      if (this.embeddedBytes > MAX_EMBEDDED_BYTES) throw new PreviewFailure('tooLarge');
      const reader = new FileReader();
      reader.onload = () => resolve(String(reader.result));
      reader.onerror = () => reject(reader.error);
      reader.readAsDataURL(content);
    });
  }
}
