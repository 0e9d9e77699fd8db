/*
 * Draws the files changed in a turn as a box that opens to one row per file, each of which opens
 * to its diff. Closed levels are not mounted, so no diff is computed until its row is opened. A
 * row keeps its own open state, and closing it tells the rest of the window which path to focus.
 * The diff arrives as a list of lines and a selection of them with positions; the jumps between
 * positions tell how many lines were left out.
 */
import { FileCog, Minus, Plus, TriangleAlert } from 'lucide-react';
import { Fragment, useMemo, useState } from 'react';
import type { SessionDiffPart as DiffPart, SessionDiffEntry } from '../../session/model/runtime/message-model.ts';
import { cn } from '../../shell/base/class-names.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { dispatchWindowEvent } from '../../shell/base/window-events.ts';
import { diffLinesOf, shownLinesOf } from './diff-lines.ts';
import { BoxHeader, Chevron } from './disclosure.tsx';

/**
 * Bounds the number of row elements for one file. Lines beyond it are counted in the last omission
 * note.
 */
const MAX_SHOWN_LINES = 500;

/**
 * The keys are the line types of the diff. The sign is drawn as text, so a change can be told
 * apart without its colour.
 */
const LINE_LOOKS = {
  add: { sign: '+', row: 'bg-diff-add', signColor: 'text-ok' },
  del: { sign: '-', row: 'bg-diff-del', signColor: 'text-bad' },
  ctx: { sign: ' ', row: 'text-ink-3', signColor: '' },
};

/** The files that a turn changed. */
export function SessionDiffPart({ part: { diffs } }: { part: DiffPart }) {
  const { t } = useTranslation();
  const [open, setOpen] = useState(false);
  if (diffs.length === 0) return null;

  // The totals come from the counts stored in the entries, so the header needs no diff to be
  // computed.
  const additions = diffs.reduce((sum, entry) => sum + entry.additions, 0);
  const deletions = diffs.reduce((sum, entry) => sum + entry.deletions, 0);
  return (
    <div className="overflow-hidden rounded-8 border border-line bg-surface-2">
      <BoxHeader open={open} onClick={() => setOpen(!open)} className="h-9">
        <FileCog size={14} className="shrink-0 text-ink-2" />
        <span className="truncate">{t('sessionDiff.changedFiles', { count: diffs.length })}</span>
        {additions > 0 && (
          <span className="flex items-center text-cap text-ok tabular-nums">
            <Plus size={12} role="img" aria-label="+" />
            {additions}
          </span>
        )}
        {deletions > 0 && (
          <span className="flex items-center text-bad text-cap tabular-nums">
            <Minus size={12} role="img" aria-label="−" />
            {deletions}
          </span>
        )}
      </BoxHeader>
      {open && diffs.map((entry) => <DiffView key={entry.path} entry={entry} />)}
    </div>
  );
}

/**
 * Rows are keyed by path and unmounted with the outer box, so closing and reopening that box
 * brings them back closed.
 */
function DiffView({ entry }: { entry: SessionDiffEntry }) {
  const { t } = useTranslation();
  const [open, setOpen] = useState(false);
  const toggle = () => {
    // Here open is still the value from before the click, so the event goes out on closing and not
    // on opening.
    if (open) dispatchWindowEvent('artifact:focus', { path: entry.path });
    setOpen(!open);
  };

  return (
    <div className="border-line border-t bg-surface">
      <button
        type="button"
        aria-expanded={open}
        onClick={toggle}
        className="flex h-8 w-full items-center gap-2 px-3 text-left text-cap tabular-nums -outline-offset-2 transition-colors hover:bg-hover"
      >
        <Chevron open={open} />
        <code title={entry.path} className="flex-1 truncate">
          {entry.path}
        </code>
        {entry.additions > 0 && <span className="text-ok">+{entry.additions}</span>}
        {entry.deletions > 0 && <span className="text-bad">−{entry.deletions}</span>}
        {entry.truncated && <TriangleAlert size={12} className="shrink-0 text-warn" />}
      </button>
      {open && entry.truncated && (
        <p className="flex items-center gap-2 border-line border-t bg-code px-3 py-2 text-cap text-ink-2">
          <TriangleAlert size={14} className="shrink-0 text-warn" />
          {t('sessionDiff.tooLargeStatsOnly')}
        </p>
      )}
      {open && <DiffLines entry={entry} />}
    </div>
  );
}

function DiffLines({ entry }: { entry: SessionDiffEntry }) {
  const lines = useMemo(() => diffLinesOf(entry), [entry]);
  // The cut comes after the choice of lines, so the limit counts rows shown and not lines of the
  // file. A shown line keeps its position in the full list, on which the omission counts rest.
  const shown = useMemo(() => shownLinesOf(entry, lines).slice(0, MAX_SHOWN_LINES), [entry, lines]);
  // This check must stay below the hooks, which have to run in the same order on each render.
  if (lines.length === 0) return null;
  return (
    <div className="max-h-100 overflow-auto border-line border-t bg-code py-1 -outline-offset-2">
      <pre className="w-max min-w-full select-text text-[11px]/[18px]">
        {shown.map(({ type, line, position }, index) => (
          <Fragment key={position}>
            <OmittedLines count={position - (shown[index - 1]?.position ?? -1) - 1} />
            <div data-diff-line={type} className={cn('px-3', LINE_LOOKS[type].row)}>
              <span className={cn('inline-block w-4', LINE_LOOKS[type].signColor)}>{LINE_LOOKS[type].sign}</span>
              {line}
            </div>
          </Fragment>
        ))}
      </pre>
      <OmittedLines count={lines.length - (shown.at(-1)?.position ?? -1) - 1} />
    </div>
  );
}

/**
 * The count is the distance between two shown positions less one, with -1 standing for "before the
 * start". A first row at position 6 gives 6 - (-1) - 1 = 6, and neighbours at 13 and 14 give 0,
 * which draws nothing.
 */
function OmittedLines({ count }: { count: number }) {
  const { t } = useTranslation();
  if (count === 0) return null;
  return (
    <div className="px-3 py-1 font-sans text-cap text-ink-3 italic">{t('sessionDiff.linesOmitted', { count })}</div>
  );
}
