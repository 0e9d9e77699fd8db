/*
 * Lists search hits under the names of their workspaces and draws only as many as the current
 * limit allows. Scrolling near the end raises the limit, and firstHits cuts the groups to fit it.
 * The date formats are built once per language and handed to the memoized labels, so a new batch
 * does not render the earlier labels again.
 */
import { MessageSquare } from 'lucide-react';
import { memo, type UIEvent, useMemo, useState } from 'react';
import { useTranslation } from '../../shell/base/translation.ts';
import type { SessionSearchHit } from '../model/search/session-search.ts';
import type { Workspace } from '../model/workspace.ts';
import { workspaceDisplayName } from '../model/workspace-labels.ts';

/** Renders the hits in batches while the user scrolls, because a short query can find thousands of sessions. */
const BATCH_SIZE = 25;
/**
 * Starts the next batch before the user reaches the end. With a scroll height of 1000, a scroll
 * position of 400 and a visible height of 350, 250 px remain, so the limit goes from 25 to 50.
 */
const NEXT_BATCH_WITHIN_PX = 300;

export const ENTRY_LOOK =
  'flex h-9 w-full items-center gap-2.5 rounded-6 px-3 text-left -outline-offset-2 enabled:hover:bg-hover focus-visible:bg-hover';

interface HitGroup {
  workspace: Workspace;
  hits: SessionSearchHit[];
}

interface SearchHitsProps {
  groups: HitGroup[];
  loading: boolean;
  disabled: boolean;
  onOpen(hit: SessionSearchHit): void;
}

export function SearchHits({ groups, loading, disabled, onOpen }: SearchHitsProps) {
  const { t, i18n } = useTranslation();
  const [limit, setLimit] = useState(BATCH_SIZE);
  // Sets state during rendering, which React answers with an immediate new render. The check of
  // limit is what ends that cycle. The reset happens only when there are no hits, so going
  // straight from one result to another keeps the limit.
  if (groups.length === 0 && limit !== BATCH_SIZE) setLimit(BATCH_SIZE);
  // Creating Intl formatters is costly, and a new object at each render would defeat the memo of
  // HitLabel.
  const formats = useMemo(() => dateFormats(i18n.language), [i18n.language]);

  // Adds to the limit of this render, so several scroll events before the next render raise it by
  // one batch only, not by one for each event.
  const drawMore = ({ currentTarget: list }: UIEvent) => {
    if (list.scrollHeight - list.scrollTop - list.clientHeight < NEXT_BATCH_WITHIN_PX) setLimit(limit + BATCH_SIZE);
  };

  return (
    <div aria-busy={loading} className="max-h-[min(56vh,28rem)] overflow-y-auto p-2 empty:p-0" onScroll={drawMore}>
      {firstHits(groups, limit).map(({ workspace, hits }) => {
        const name = workspaceDisplayName(workspace, t);
        return (
          <section key={workspace.id} aria-label={name} className="not-first:mt-1">
            <h3 title={name} className="truncate px-3 py-1.5 text-cap text-ink-3">
              {name}
            </h3>
            {hits.map((hit) => (
              <button
                key={hit.sessionId}
                type="button"
                data-search-entry
                disabled={disabled}
                className={ENTRY_LOOK}
                onClick={() => onOpen(hit)}
              >
                <HitLabel hit={hit} formats={formats} />
              </button>
            ))}
          </section>
        );
      })}
    </div>
  );
}

const HitLabel = memo(function HitLabel(props: { hit: SessionSearchHit; formats: ReturnType<typeof dateFormats> }) {
  const { hit, formats } = props;
  const updated = new Date(hit.updatedAt);
  // The time check drops a zero date and also an invalid one, because NaN > 0 is false. It has to
  // come first, as toISOString throws on an invalid date.
  return (
    <>
      <MessageSquare size={14} className="shrink-0 text-ink-3" />
      <span title={hit.title} className="flex-1 truncate">
        {hit.title}
      </span>
      {updated.getTime() > 0 && (
        <time
          dateTime={updated.toISOString()}
          title={formats.dateAndTime.format(updated)}
          className="shrink-0 text-cap text-ink-3 tabular-nums"
        >
          {formats.date.format(updated)}
        </time>
      )}
    </>
  );
});

/**
 * Spends the limit across the groups in order. With groups of 10, 20 and 5 hits and a limit of 25,
 * it takes 10, then 15 of the 20, and leaves out the third.
 */
function firstHits(groups: HitGroup[], limit: number): HitGroup[] {
  const shown: HitGroup[] = [];
  let left = limit;
  for (const { workspace, hits } of groups) {
    if (left <= 0) break;
    shown.push({ workspace, hits: hits.slice(0, left) });
    // Subtracts the full length of the group, so left may drop below zero: 15 - 20 gives -5, which
    // ends the loop just as zero does.
    left -= hits.length;
  }
  return shown;
}

function dateFormats(language: string) {
  return {
    date: new Intl.DateTimeFormat(language, { dateStyle: 'medium' }),
    dateAndTime: new Intl.DateTimeFormat(language, { dateStyle: 'medium', timeStyle: 'short' }),
  };
}
