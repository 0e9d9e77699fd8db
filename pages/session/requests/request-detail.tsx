import { useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { useTranslation } from '../../shell/base/translation.ts';
import { Button } from '../../shell/kit/button.tsx';
import { LARGEST_SIZE, shortenText } from './shortened-text.ts';

/**
 * The command, path or address that the user is asked about. It shows the end of the text without scrolling, and all of it
 * on demand. Give it the text as its `key`.
 */
export function RequestDetail({ text }: { text: string }) {
  const { t } = useTranslation();
  const box = useRef<HTMLPreElement>(null);
  const [fit, setFit] = useState({ width: 0, size: LARGEST_SIZE });
  const [isWhole, setWhole] = useState(false);
  const pieces = useMemo(() => shortenText(text, fit.size), [text, fit.size]);
  const isShortened = pieces.some((piece) => typeof piece !== 'string');

  useEffect(() => {
    const { current } = box;
    if (!current) return;
    const sizes = new ResizeObserver(() => {
      const width = current.clientWidth;
      setFit((last) => (last.width === width ? last : { width, size: LARGEST_SIZE }));
    });
    sizes.observe(current);
    return () => sizes.disconnect();
  }, []);
  // Before the page is painted, so that the user never sees a text that is cut off.
  useLayoutEffect(() => {
    const { current } = box;
    if (!current || isWhole || fit.size === 1 || current.scrollHeight <= current.clientHeight) return;
    setFit({ ...fit, size: fit.size - 1 });
  }, [fit, isWhole]);

  return (
    <>
      <pre
        ref={box}
        className="scrollbar-always max-h-50 select-text overflow-y-auto whitespace-pre-wrap rounded-8 border border-line bg-code px-3 py-2 text-row wrap-anywhere"
      >
        {isWhole
          ? text
          : pieces.map((piece, index) =>
              typeof piece === 'string' ? (
                piece
              ) : (
                // In another font, so that no command can contain such a note.
                // biome-ignore lint/suspicious/noArrayIndexKey: a note has nothing but its place.
                <span key={index} className="font-sans text-cap text-ink-3">
                  {t(`permissionModal.${piece.leftOut}`, { count: piece.count })}
                </span>
              ),
            )}
      </pre>
      {(isShortened || isWhole) && (
        <Button
          look="text"
          size="small"
          className="-my-1 -ml-2.5 self-start text-accent-ink"
          onClick={() => setWhole(!isWhole)}
        >
          {t(isWhole ? 'permissionModal.showShortened' : 'permissionModal.showWhole')}
        </Button>
      )}
    </>
  );
}
