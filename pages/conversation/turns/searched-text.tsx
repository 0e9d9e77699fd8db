/*
 * Cuts a plain text at the hits of the current search and wraps each hit in a mark, one of which
 * can be the active hit.
 */
import type { ReactNode } from 'react';
import { cn } from '../../shell/base/class-names.ts';
import { useMessageSearch } from '../markdown/message-search-context.ts';
import { searchPattern } from '../markdown/search-marks.ts';

interface SearchedTextProps {
  text: string;
  partId: string;
  /** The position of the text among those of its part. */
  start?: number;
}

/** A plain text in which the hits of the search are marked. */
export function SearchedText({ text, partId, start = 0 }: SearchedTextProps) {
  const { query, activePartId, activeOffset } = useMessageSearch();
  if (query.trim() === '') return text;
  // `activeOffset` counts from the start of the part, so `start` is taken off. With offset 14 and
  // start 10, the hit at 4 is active. In another part, -1 matches no hit.
  const current = activePartId === partId ? activeOffset - start : -1;
  const pieces: ReactNode[] = [];
  let position = 0;
  for (const { 0: hit, index } of text.matchAll(searchPattern(query))) {
    const active = current >= index && current < index + hit.length;
    pieces.push(
      text.slice(position, index),
      <mark
        key={index}
        data-search-active={active ? '' : undefined}
        className={cn('rounded-2 text-paper-ink', active ? 'bg-search-mark-active' : 'bg-search-mark')}
      >
        {hit}
      </mark>,
    );
    // The next slice begins after this hit, so no text is lost or doubled.
    position = index + hit.length;
  }
  return [...pieces, text.slice(position)];
}
