/*
 * Shows a failed or stopped run as a coloured card with its message, an optional code and details,
 * and a button that copies all of them. The details are clamped to one line, and a toggle appears
 * when measuring shows that they need more. The measurement follows the size of the box, so the
 * toggle can come and go as the card is resized.
 */
import { useLayoutEffect, useRef, useState } from 'react';
import { openSystemSettings } from '../../settings/model/open-system-settings.ts';
import { cn } from '../../shell/base/class-names.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { Button } from '../../shell/kit/button.tsx';
import { CopyButton } from './copy-button.tsx';

interface ErrorCardProps {
  text: string;
  /** The user stopped the run. */
  isAborted: boolean;
  code?: string;
  description?: string;
  /** Whether the error concerns an API key. The card then links to the settings. */
  concernsKey?: boolean;
}

export function ErrorCard({ text, isAborted, code, description = '', concernsKey }: ErrorCardProps) {
  const { t } = useTranslation();
  // Built from the props and not from the page, so a clamped description is copied whole. The text
  // "Failed" with the code "E1" and the description "x" gives "Failed (E1)" and, on the next line,
  // "x".
  const copied = `${text}${code ? ` (${code})` : ''}${description ? `\n${description}` : ''}`;
  return (
    <div
      className={cn(
        'flex items-start gap-2 rounded-8 border border-l-3 py-2 pr-2.5 pl-3',
        isAborted ? 'border-warn-line border-l-dot-run bg-warn-soft' : 'border-bad-line border-l-bad bg-bad-soft',
      )}
    >
      <div className="min-w-0 flex-1">
        <p className="select-text py-px wrap-anywhere">
          {text}
          {code && (
            <code className="ml-2 inline-block rounded-4 border border-line bg-surface px-1.5 align-[1px] text-[11px]/[18px] text-ink-2">
              {code}
            </code>
          )}
        </p>
        {description.trim() !== '' && <Description key={description} text={description} />}
        {concernsKey && (
          <Button size="small" className="mt-2 mb-0.5" onClick={() => openSystemSettings('developer')}>
            {t('partView.openKeySettings')}
          </Button>
        )}
      </div>
      <CopyButton text={copied} title={t('partView.copyError')} />
    </div>
  );
}

/**
 * The card uses the text as the key, so a new text mounts a new instance. It starts collapsed, and
 * the effect, which has no dependencies, runs again for it.
 */
function Description({ text }: { text: string }) {
  const { t } = useTranslation();
  const element = useRef<HTMLPreElement>(null);
  const [overflows, setOverflows] = useState(false);
  const [expanded, setExpanded] = useState(false);

  useLayoutEffect(() => {
    const box = element.current;
    if (!box) return;
    const measure = () => {
      // A computed line height of "normal" parses to NaN. The visible height of the box then takes
      // its place below.
      const lineHeight = Number.parseFloat(getComputedStyle(box).lineHeight);
      // `scrollHeight` includes clamped lines, and comparing it with one line works while expanded
      // too, when the box may show its whole text. With lines of 18 px, two lines give 36 > 19 and
      // overflow, while one gives 18 and fits. The extra pixel absorbs rounding.
      const tooHigh = box.scrollHeight > (Number.isFinite(lineHeight) ? lineHeight : box.clientHeight) + 1;
      setOverflows(tooHigh);
      // The toggle disappears once the text fits, so the state is reset too. Otherwise a narrower
      // card would later show the text already expanded.
      if (!tooHigh) setExpanded(false);
    };
    if (typeof ResizeObserver === 'undefined') return measure();
    // The observer also reports the first size, without forcing a layout of a card that is far out of view.
    const observer = new ResizeObserver(measure);
    observer.observe(box);
    return () => observer.disconnect();
  }, []);

  return (
    <>
      <pre
        ref={element}
        className={cn(
          'select-text whitespace-pre-wrap text-cap text-ink-2 wrap-anywhere',
          expanded ? 'max-h-32 overflow-y-auto' : 'line-clamp-1',
        )}
      >
        {text}
      </pre>
      {overflows && (
        <button
          type="button"
          aria-expanded={expanded}
          onClick={() => setExpanded(!expanded)}
          className="mt-1 block rounded-4 text-accent-ink text-cap hover:underline"
        >
          {t(expanded ? 'partView.collapseError' : 'partView.expandError')}
        </button>
      )}
    </>
  );
}
