import { memo, type ReactNode, useEffect, useEffectEvent, useRef } from 'react';
import { cn } from '../../shell/base/class-names.ts';
import { AssistantMessageGroup } from '../turns/assistant-turn.tsx';
import type { MessageViewProps } from '../turns/message-actions.tsx';
import { UserMessageBubble } from '../turns/user-bubble.tsx';
import type { Block } from './block-layout.ts';
import { InlineQuestionCard } from './inline-question-card.tsx';
import type { Row } from './list-sections.ts';
import { isSameItem } from './message-groups.ts';

/** What an item counts for until its block has been laid out once. */
const ESTIMATED_ITEM_HEIGHT_PX = 140;
/** How far from the visible part content is laid out. A turn of the wheel moves less. */
const NEAR = '800px 0px';

/** The same for all rows. It must keep its identity while an answer streams. */
export type SharedRowProps = Omit<MessageViewProps, 'streaming'> & { onResend?: (text: string) => void };

/** After a session was opened, its earlier blocks wait for their turn. */
export interface DrawnBlocks {
  /** This block and all later ones are drawn. */
  firstId: number;
  /** Earlier ones that were needed before their turn. */
  others: ReadonlySet<number>;
}

interface MessageSectionProps {
  blocks: readonly Block<Row>[];
  shared: SharedRowProps;
  drawn: DrawnBlocks;
  /** Must keep its identity. */
  onDraw: (blockId: number) => void;
  isLast: boolean;
}

export const MessageSection = memo(function MessageSection(props: MessageSectionProps) {
  const { blocks, shared, drawn, onDraw, isLast } = props;
  return (
    <Skippable rows={blocks.flatMap(({ items }) => items)} isLast={isLast}>
      {blocks.map(({ id, items }, index) => (
        <MessageBlock
          key={id}
          id={id}
          rows={items}
          shared={shared}
          drawn={id >= drawn.firstId || drawn.others.has(id)}
          onDraw={onDraw}
          isLast={isLast && index === blocks.length - 1}
        />
      ))}
    </Skippable>
  );
});

interface MessageBlockProps {
  id: number;
  rows: readonly Row[];
  shared: SharedRowProps;
  drawn: boolean;
  onDraw: (blockId: number) => void;
  isLast: boolean;
}

const MessageBlock = memo(
  function MessageBlock({ id, rows, shared, drawn, onDraw, isLast }: MessageBlockProps) {
    if (!drawn) return <WaitingBlock height={estimatedHeight(rows)} onVisible={() => onDraw(id)} />;
    return (
      <Skippable rows={rows} isLast={isLast}>
        {rows.map((row) => (
          <MessageRow key={row.key} row={row} shared={shared} />
        ))}
      </Skippable>
    );
  },
  (a, b) =>
    a.shared === b.shared &&
    a.drawn === b.drawn &&
    a.isLast === b.isLast &&
    a.rows.length === b.rows.length &&
    a.rows.every((row, index) => isSameRow(row, b.rows[index])),
);

/** Takes the place of a block that is not drawn yet, until its turn comes or the user scrolls there. */
function WaitingBlock({ height, onVisible }: { height: number; onVisible: () => void }) {
  const element = useRef<HTMLDivElement>(null);
  const reportVisible = useEffectEvent(onVisible);
  useEffect(() => {
    const observer = new IntersectionObserver((entries) => {
      if (entries.some(({ isIntersecting }) => isIntersecting)) reportVisible();
    });
    if (element.current) observer.observe(element.current);
    return () => observer.disconnect();
  }, []);
  // The browser keeps the scroll position on some visible element, which must not be one whose height is a guess.
  return <div ref={element} className="[overflow-anchor:none]" style={{ height }} />;
}

/** The browser neither lays out nor paints the content while it is far from the visible part of the list. */
function Skippable({ rows, isLast, children }: { rows: readonly Row[]; isLast: boolean; children: ReactNode }) {
  // Skipping also clips, and the reserved room reaches far beyond its block.
  const skips = !isLast && !rows.some(({ reservesRoom }) => reservesRoom);
  const element = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (skips && element.current) return layOutWhenNear(element.current);
  }, [skips]);
  return (
    <div
      ref={element}
      className={cn('relative', skips && '[content-visibility:auto] [overflow-clip-margin:24px] hover:z-1')}
      style={{ containIntrinsicHeight: `auto ${estimatedHeight(rows)}px` }}
    >
      {children}
    </div>
  );
}

const nearObservers = new WeakMap<Element, IntersectionObserver>();

/**
 * Content that gets its real height only when it is in view already would push away what the user looks at. The browser
 * prevents that for content that is still out of view.
 */
function layOutWhenNear(element: HTMLElement): () => void {
  const list = element.closest('[data-message-list]');
  if (!list) return () => {};
  const observer =
    nearObservers.get(list) ??
    new IntersectionObserver(
      (entries) => {
        for (const { target, isIntersecting } of entries) {
          if (target instanceof HTMLElement) target.style.contentVisibility = isIntersecting ? 'visible' : '';
        }
      },
      { root: list, rootMargin: NEAR },
    );
  nearObservers.set(list, observer);
  observer.observe(element);
  return () => {
    observer.unobserve(element);
    element.style.contentVisibility = '';
  };
}

function estimatedHeight(rows: readonly Row[]): number {
  return rows.length * ESTIMATED_ITEM_HEIGHT_PX;
}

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
