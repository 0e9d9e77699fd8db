import { memo } from 'react';
import type { RunTiming } from '../../session/model/runtime/message-model.ts';
import { cn } from '../../shell/base/class-names.ts';
import { AssistantMessageGroup } from '../turns/assistant-turn.tsx';
import type { MessageViewProps } from '../turns/message-actions.tsx';
import { UserMessageBubble } from '../turns/user-bubble.tsx';
import { InlineQuestionCard } from './inline-question-card.tsx';
import { isSameItem, type MessageListItem } from './message-groups.ts';

/** What an item counts for until its block has been laid out once. */
const ESTIMATED_ITEM_HEIGHT_PX = 140;

/** An item with everything that sets it apart from the others. */
export interface Row {
  key: string;
  item: MessageListItem;
  streaming: boolean;
  showArtifacts: boolean;
  runTiming: RunTiming | undefined;
  motion: 'none' | 'enter' | 'leave';
  /** The prompt that was just sent: the list keeps a window's height below its top, so that it can stand at the top. */
  reservesRoom: boolean;
}

/** The same for all rows. It must keep its identity while an answer streams. */
export type SharedRowProps = Omit<MessageViewProps, 'streaming'> & { onResend?: (text: string) => void };

interface MessageBlockProps {
  rows: readonly Row[];
  shared: SharedRowProps;
  /** False while the block waits for its turn after a session was opened. */
  drawn: boolean;
  isLast: boolean;
}

export const MessageBlock = memo(
  function MessageBlock({ rows, shared, drawn, isLast }: MessageBlockProps) {
    const estimate = rows.length * ESTIMATED_ITEM_HEIGHT_PX;
    // The browser keeps the scroll position on some visible element, which must not be one whose height is a guess.
    if (!drawn) return <div className="[overflow-anchor:none]" style={{ height: estimate }} />;

    // Skipping a block also clips it, and the reserved room reaches far beyond its block.
    const skippable = !isLast && !rows.some(({ reservesRoom }) => reservesRoom);
    return (
      <div
        data-message-block=""
        className={cn('relative', skippable && '[content-visibility:auto] [overflow-clip-margin:24px] hover:z-1')}
        style={{ containIntrinsicHeight: `auto ${estimate}px` }}
      >
        {rows.map((row) => (
          <MessageRow key={row.key} row={row} shared={shared} />
        ))}
      </div>
    );
  },
  (a, b) =>
    a.shared === b.shared &&
    a.drawn === b.drawn &&
    a.isLast === b.isLast &&
    a.rows.length === b.rows.length &&
    a.rows.every((row, index) => isSameRow(row, b.rows[index])),
);

const MessageRow = memo(
  function MessageRow({ row, shared }: { row: Row; shared: SharedRowProps }) {
    const { item, streaming, showArtifacts, runTiming, motion } = row;
    return (
      <div
        className={cn(
          'py-2 empty:hidden',
          motion === 'enter' && 'animate-rise-in',
          motion === 'leave' && 'animate-rise-out',
          item.kind === 'inlineQuestion' && '[--rise:8px]',
          row.reservesRoom && 'relative before:absolute before:top-0 before:h-[calc(100cqh-2px)] before:w-px',
        )}
      >
        {item.kind === 'single' && <UserMessageBubble {...shared} message={item.message} streaming={streaming} />}
        {item.kind === 'assistantGroup' && (
          <AssistantMessageGroup {...shared} {...{ streaming, showArtifacts, runTiming }} messages={item.messages} />
        )}
        {item.kind === 'inlineQuestion' && <InlineQuestionCard question={item.question} />}
      </div>
    );
  },
  (a, b) => a.shared === b.shared && isSameRow(a.row, b.row),
);

function isSameRow(a: Row, b: Row | undefined): boolean {
  return (
    a.streaming === b?.streaming &&
    a.showArtifacts === b.showArtifacts &&
    a.runTiming === b.runTiming &&
    a.motion === b.motion &&
    a.reservesRoom === b.reservesRoom &&
    isSameItem(a.item, b.item)
  );
}
