/*
 * Shows reasoning text in a box that starts closed and unfolds by animating a grid row between
 * zero and full height. While the text streams, a spinner and another title replace the bulb and
 * its title.
 */
import { Lightbulb } from 'lucide-react';
import { useState } from 'react';
import { cn } from '../../shell/base/class-names.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { Spinner } from '../../shell/kit/spinner.tsx';
import { BoxHeader } from './disclosure.tsx';
import { useLingering } from './lingering.ts';
import { LongText } from './long-text.tsx';

/**
 * Used both for the transition and for keeping the text mounted, so the two must stay equal: a
 * shorter stay would empty the box halfway through its folding.
 */
const FOLD_MS = 300;

/** Reasoning outside of a turn's timeline. */
export function ThinkingBlock({ text, streaming }: { text: string; streaming?: boolean }) {
  const { t } = useTranslation();
  const [open, setOpen] = useState(false);
  // The text follows this value and not open, so that it is still there while the row shrinks.
  const mounted = useLingering(open || undefined, FOLD_MS);
  if (text.trim() === '') return null;
  return (
    <div className="overflow-hidden rounded-8 border border-think-line bg-think-soft">
      <BoxHeader open={open} onClick={() => setOpen(!open)} className="text-cap text-think">
        {streaming ? <Spinner size={14} className="text-think" /> : <Lightbulb size={14} />}
        {t(streaming ? 'partView.thinking' : 'partView.thought')}
      </BoxHeader>
      <div
        className={cn('grid motion-safe:transition-[grid-template-rows]', open ? 'grid-rows-[1fr]' : 'grid-rows-[0fr]')}
        style={{ transitionDuration: `${FOLD_MS}ms` }}
      >
        <div className="overflow-hidden">
          {mounted && <LongText text={text} className="max-h-80 overflow-y-auto px-3 pb-2.5 text-ink-3" />}
        </div>
      </div>
    </div>
  );
}
