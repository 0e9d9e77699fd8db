/*
 * Shows the lines of a run in a scrolling block. The scroll handler notes in a ref whether the
 * reader is near the end, and the layout effect reads it whenever the text changes.
 */
import { useEffect, useLayoutEffect, useRef } from 'react';
import { useTranslation } from '../../shell/base/translation.ts';

const NEAR_END_PX = 24;

/** The output of a run. It scrolls with the newest line until the user scrolls up. */
export function RunLog({ lines, running }: { lines: readonly string[]; running: boolean }) {
  const { t } = useTranslation();
  const block = useRef<HTMLPreElement>(null);
  // A ref, because a change needs no new render.
  const following = useRef(true);
  const text = lines.join('\n');

  // biome-ignore lint/correctness/useExhaustiveDependencies: the text is what makes the block grow.
  useLayoutEffect(() => {
    // Runs before the browser paints, so the new lines do not first appear at the old position.
    if (block.current && following.current) block.current.scrollTop = block.current.scrollHeight;
  }, [text]);

  useEffect(() => {
    // Also applies when the log is mounted during a run.
    if (running) block.current?.scrollIntoView({ block: 'nearest' });
  }, [running]);

  return (
    <section>
      <div className="mb-2 flex items-baseline justify-between gap-4">
        <h3 className="font-semibold text-ui">{t('halden.digitalEmployeeText.text176')}</h3>
        <span className="text-cap text-ink-3 tabular-nums">
          {t('halden.digitalEmployeeText.text177')} {lines.length} {t('halden.digitalEmployeeText.text178')}
        </span>
      </div>
      <pre
        ref={block}
        // biome-ignore lint/a11y/noNoninteractiveTabindex: scrolls by the keyboard.
        tabIndex={0}
        onScroll={({ currentTarget: { scrollHeight, scrollTop, clientHeight } }) => {
          // With heights of 1000 and 256, a scrollTop of 730 leaves 14 and keeps following; 700
          // leaves 44 and stops it.
          following.current = scrollHeight - scrollTop - clientHeight < NEAR_END_PX;
        }}
        className="h-64 select-text overflow-y-auto whitespace-pre-wrap rounded-8 bg-code p-3 text-cap wrap-anywhere"
      >
        {text || <span className="font-sans text-ink-3">{t('halden.digitalEmployeeText.text179')}</span>}
      </pre>
    </section>
  );
}
