/*
 * Shows the steps of a turn as a timeline that can be folded under a header with a spinner or a
 * duration. Whether it is open follows the run until the user clicks or a search hit lands in a
 * step; from then on that choice holds. The steps are grouped into blocks at render time, and each
 * block becomes one row.
 */
import { Check, Lightbulb } from 'lucide-react';
import { useState } from 'react';
import type { MessagePart } from '../../session/model/runtime/message-model.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { Spinner } from '../../shell/kit/spinner.tsx';
import { useOpenForHit } from '../markdown/message-search-context.ts';
import { Chevron } from '../parts/disclosure.tsx';
import type { FileClickHandler } from '../parts/open-file.ts';
import { formatElapsed } from './elapsed-time.ts';
import { groupPartsIntoBlocks } from './part-blocks.ts';
import { ThinkingStep, TimelineRow } from './thinking-step.tsx';

/**
 * The delays also serve as React keys, so they must differ.
 */
const DOT_DELAYS_MS = [0, 150, 300];

interface ThinkingPanelProps {
  steps: readonly MessagePart[];
  active: boolean;
  /**
   * False as long as the turn has no answer. Then there is no header button and the list stays
   * open, whatever the user chose before.
   */
  foldable: boolean;
  elapsedMs: number | undefined;
  onFileClick?: FileClickHandler;
}

/** The work of a turn. It is open while the run is active, until the user has opened or folded it once. */
export function ThinkingPanel({ steps, active, foldable, elapsedMs, onFileClick }: ThinkingPanelProps) {
  const { t } = useTranslation();
  // Undefined means that nothing was chosen yet, which is different from false.
  const [usersChoice, setUsersChoice] = useState<boolean>();
  // Hooks must run in every render, so this stands before the return for an empty list. A hit
  // counts as a choice, and the panel then stays open when the run ends.
  useOpenForHit(
    steps.map(({ id }) => id),
    () => setUsersChoice(true),
  );
  if (steps.length === 0) return null;

  // Without a choice, the panel is open during the run and folds by itself when `active` turns
  // false.
  const expanded = usersChoice ?? active;
  // Used in the header and in the closing row. 65,000 ms is passed on as 1 minute and 5 seconds; a
  // missing or zero duration gives an empty span, which `empty:hidden` removes from the layout.
  const elapsed = <span className="text-ink-3 tabular-nums empty:hidden">{formatElapsed(elapsedMs)}</span>;
  return (
    <div className="flex flex-col gap-1 text-ink-2 text-row">
      {foldable && (
        <button
          type="button"
          aria-expanded={expanded}
          onClick={() => setUsersChoice(!expanded)}
          className="flex h-7 w-fit items-center gap-1.5 rounded-6 transition-colors last:-mb-1.5 hover:text-ink-1"
        >
          {active ? <Spinner size={14} /> : <Lightbulb size={14} className="text-ink-3" />}
          {t(active ? 'assistantThinking.thinking' : 'assistantThinking.thought')} {elapsed}
          {active && <BouncingDots />}
          <Chevron open={expanded} className="size-3" />
        </button>
      )}
      {(expanded || !foldable) && (
        <ol className="relative flex flex-col gap-2 text-ink-1 before:absolute before:inset-y-2 before:left-1.25 before:w-px before:bg-line-2 first:mt-1">
          {groupPartsIntoBlocks(steps).map((seg) => (
            <ThinkingStep key={seg.id} seg={seg} onFileClick={onFileClick} />
          ))}
          {!active && (
            <TimelineRow dot="mt-2 bg-dot-ok">
              <span className="flex h-5.75 items-center gap-1.5 text-ink-2">
                <Check size={14} className="text-ok" />
                {t('assistantThinking.done')} {elapsed}
              </span>
            </TimelineRow>
          )}
        </ol>
      )}
    </div>
  );
}

function BouncingDots() {
  return (
    <span className="mx-0.5 flex gap-0.75">
      {DOT_DELAYS_MS.map((delay) => (
        <span
          key={delay}
          className="size-0.75 rounded-full bg-ink-3 motion-safe:animate-dot-bounce"
          style={{ animationDelay: `${delay}ms` }}
        />
      ))}
    </span>
  );
}
