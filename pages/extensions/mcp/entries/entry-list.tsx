/*
 * Building blocks for lists of entries: a list that folds after a number of rows, a row that opens
 * to show its config as JSON, and an error box. The folded list leaves its open state to the
 * caller, while a row keeps its own unless the caller passes one. The row draws its error through
 * the same box that the dialogs use.
 */
import { ChevronDown, ChevronRight, ChevronUp } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { cn } from '../../../shell/base/class-names.ts';
import { withVisibleMarks } from '../../../shell/base/text-values.ts';
import { useTranslation } from '../../../shell/base/translation.ts';
import { Button } from '../../../shell/kit/button.tsx';
import { ExtensionList } from '../../list/extension-list-row.tsx';

interface FoldedListProps {
  /** How many rows show while the list is folded. */
  limit: number;
  showAll: boolean;
  onShowAll(showAll: boolean): void;
  children: ReactNode[];
}

export function FoldedList({ limit, showAll, onShowAll, children }: FoldedListProps) {
  const { t } = useTranslation();
  // With 8 children and a limit of 5 this is 3, and the button shows that number. With 3 children
  // it is -2: the slice already holds every row and no button is drawn.
  const hidden = children.length - limit;
  const Chevron = showAll ? ChevronUp : ChevronDown;
  return (
    <div>
      <ExtensionList>{showAll ? children : children.slice(0, limit)}</ExtensionList>
      {hidden > 0 && (
        <Button
          look="text"
          size="small"
          aria-expanded={showAll}
          className="mt-1.5 ml-1.5 gap-1 text-ink-2"
          onClick={() => onShowAll(!showAll)}
        >
          {showAll ? t('common.collapse') : `${t('common.more')} (${hidden})`}
          <Chevron size={12} />
        </Button>
      )}
    </div>
  );
}

interface ExpandableRowProps {
  heading: ReactNode;
  actions: ReactNode;
  /** Shown as JSON while the row is expanded. */
  config: object;
  /**
   * Seen only while the row is expanded, above the config.
   */
  error?: string;
  /** For a caller whose actions depend on it. */
  expansion?: [expanded: boolean, setExpanded: (expanded: boolean) => void];
}

export function ExpandableRow({ heading, actions, config, error, expansion }: ExpandableRowProps) {
  // Hooks must run on every render, so this state is created even when `expansion` replaces it.
  // The two are separate: a caller that stops passing its own falls back to whatever this one
  // holds.
  const ownExpansion = useState(false);
  const [expanded, setExpanded] = expansion ?? ownExpansion;
  return (
    <li>
      <div className="flex min-h-13 items-center gap-1 pr-3">
        <button
          type="button"
          aria-expanded={expanded}
          className="flex min-w-0 flex-1 items-center gap-2 self-stretch rounded-12 py-2 pl-4 text-left -outline-offset-2"
          onClick={() => setExpanded(!expanded)}
        >
          <ChevronRight size={12} className={cn('shrink-0 text-ink-3 transition-transform', expanded && 'rotate-90')} />
          {heading}
        </button>
        {actions}
      </div>
      {expanded && (
        <div className="grid grid-cols-1 gap-2 px-4 pb-4">
          <ErrorLine text={error} />
          <pre className="scrollbar-always max-h-72 select-text overflow-auto whitespace-pre-wrap rounded-8 bg-code p-3 font-mono text-cap wrap-anywhere">
            {withVisibleMarks(JSON.stringify(config, null, 2))}
          </pre>
        </div>
      )}
    </li>
  );
}

/** Draws nothing without a text. */
export function ErrorLine({ text, className }: { text?: string; className?: string }) {
  // Covers undefined and the empty string, so callers can pass their error without checking it. An
  // empty alert box is never drawn.
  if (!text) return null;
  return (
    <p
      role="alert"
      className={cn(
        'select-text whitespace-pre-wrap rounded-8 bg-bad-soft px-3 py-2 text-bad text-row wrap-anywhere',
        className,
      )}
    >
      {text}
    </p>
  );
}
