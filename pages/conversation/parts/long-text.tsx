import { memo } from 'react';
import { cn } from '../../shell/base/class-names.ts';

const PIECE_CHARS = 20_000;
/** The height of a piece until it has been laid out: lines of about 80 characters, 18 px apart. */
const PIECE_HEIGHT_PX = (PIECE_CHARS / 80) * 18;

/** Preformatted text of any length. Only the pieces near the visible area are laid out. Copied text has no breaks between them. */
export const LongText = memo(function LongText({ text, className }: { text: string; className?: string }) {
  const pieces = splitIntoPieces(text);
  return (
    <pre className={cn('select-text whitespace-pre-wrap text-cap wrap-anywhere', className)}>
      {pieces.length === 1
        ? text
        : pieces.map(({ start, end }) => (
            <span
              key={start}
              className="inline-block w-full align-top [content-visibility:auto]"
              style={{ containIntrinsicHeight: `auto ${PIECE_HEIGHT_PX}px` }}
            >
              {text.slice(start, end)}
            </span>
          ))}
    </pre>
  );
});

/** Cuts after a line break where there is one, and never inside a surrogate pair. */
function splitIntoPieces(text: string): { start: number; end: number }[] {
  const pieces = [];
  for (let start = 0; start < text.length; ) {
    let end = start + PIECE_CHARS;
    if (end < text.length) {
      const lineEnd = text.slice(start, end).lastIndexOf('\n');
      if (lineEnd >= 0) end = start + lineEnd + 1;
      else if ((text.codePointAt(end - 1) ?? 0) > 0xffff) end--;
    }
    pieces.push({ start, end });
    start = end;
  }
  return pieces;
}
