/*
 * Shows a font by its alphabet and by a sample sentence in five sizes, with the font registered in
 * the page until the preview is aborted.
 */
import type { PreviewSource } from '../preview-source.ts';

const CHARACTERS = ['ABCDEFGHIJKLMNOPQRSTUVWXYZ', 'abcdefghijklmnopqrstuvwxyz', '0123456789 .,:;!?&@%()'];
const SAMPLE = '天地玄黄，宇宙洪荒 The quick brown fox jumps over the lazy dog';
const SAMPLE_SIZES_PX = [14, 18, 24, 36, 48];

export async function read(source: PreviewSource) {
  // The random family name keeps two previews, or a preview and an installed font, apart.
  const font = await new FontFace(`preview-${crypto.randomUUID()}`, await source.bytes()).load();
  // An abort listener added after the abort never runs, and the font would stay registered.
  source.signal.throwIfAborted();
  document.fonts.add(font);
  source.signal.addEventListener('abort', () => document.fonts.delete(font));
  const fontFamily = `${font.family}, var(--font-ui)`;
  return (
    <div className="h-full select-text overflow-y-auto px-5 py-4">
      <div style={{ fontFamily }} className="border-line border-b pb-4 text-[22px] leading-normal wrap-anywhere">
        {CHARACTERS.map((line) => (
          <p key={line}>{line}</p>
        ))}
      </div>
      {SAMPLE_SIZES_PX.map((fontSize) => (
        <div key={fontSize} className="mt-4">
          <p className="text-cap text-ink-3">{fontSize} px</p>
          <p style={{ fontFamily, fontSize }} className="leading-snug">
            {SAMPLE}
          </p>
        </div>
      ))}
    </div>
  );
}
