import type { PendingQuestion } from '@velmor/shared/actions/activity';
import type { RunTiming, SessionMessage } from '../../session/model/runtime/message-model.ts';
import { type Block, BlockLayout } from './block-layout.ts';
import { groupMessageItems, type MessageListItem } from './message-groups.ts';

/** An animation that is cut off by the skipping of its block never ends, and the browser visits it in every frame. */
const ENTERING_ROWS = 3;

/** An item with everything that sets it apart from the others. */
export interface Row {
  key: string;
  item: MessageListItem;
  streaming: boolean;
  showArtifacts: boolean;
  runTiming: RunTiming | undefined;
  motion: 'none' | 'enter' | 'leave';
  /**
   * The prompt that was just sent. The list keeps a window's height free below it, so that it can scroll to the top.
   */
  reservesRoom: boolean;
}

/** A block of blocks. With one level only, React and the browser would visit hundreds of blocks for every token. */
export type Section = Block<Block<Row>>;

/** What decides, besides the messages, which rows there are and how they look. */
export interface RowMarks {
  streamingMessageId: string | null | undefined;
  runTiming: RunTiming | null | undefined;
  /** The question whose card is shown. */
  question: PendingQuestion | undefined;
  /** The question has been answered, and its card is fading out. */
  questionLeaves: boolean;
  sentPromptId: string | undefined;
}

/** Arranges the messages of one open session in rows, blocks and sections. */
export class ListSections {
  private readonly blocks: BlockLayout;
  private readonly sections: BlockLayout;
  private last: { messages: readonly SessionMessage[]; marks: RowMarks; result: Section[] } | undefined;

  constructor(messages: readonly SessionMessage[], question: PendingQuestion | undefined) {
    const items = groupMessageItems(messages, question);
    this.blocks = new BlockLayout(items);
    this.sections = new BlockLayout(this.blocks.arrange(items));
  }

  get lastInitialBlockId(): number {
    return this.blocks.lastInitialId;
  }

  get firstBlockId(): number {
    return this.blocks.firstId;
  }

  /** The id of the block that shows a message. */
  blockOf(messageId: string): number | undefined {
    const blocks = this.last?.result.flatMap(({ items }) => items);
    return blocks?.find(({ items }) => items.some(({ item }) => showsMessage(item, messageId)))?.id;
  }

  /** A streamed token changes one message and no mark. Then all other rows, blocks and sections keep their identity. */
  arrange(messages: readonly SessionMessage[], marks: RowMarks): Section[] {
    const { last } = this;
    const result =
      (last?.marks === marks && withChangedParts(last.result, last.messages, messages)) ||
      this.sections.arrange(this.blocks.arrange(this.rowsOf(messages, marks)));
    this.last = { messages, marks, result };
    return result;
  }

  private rowsOf(messages: readonly SessionMessage[], marks: RowMarks): Row[] {
    const { streamingMessageId, runTiming, question, questionLeaves, sentPromptId } = marks;
    const items = groupMessageItems(messages, question);
    this.blocks.placeEarlier(items);
    const turnWith = (ids: readonly string[]) =>
      items.findLast(
        (item) => item.kind === 'assistantGroup' && item.messages.some(({ info }) => ids.includes(info.id)),
      );
    const lastTurn = items.findLast(({ kind }) => kind === 'assistantGroup');
    const streamingTurn = streamingMessageId ? turnWith([streamingMessageId]) : undefined;
    const timedTurn = runTiming?.messageIds.length ? turnWith(runTiming.messageIds) : undefined;
    // A run without output yet continues the last turn, unless a newer prompt started it.
    const promptIsNewer = messages.at(-1)?.info.role === 'user';
    const runTurn = runTiming?.active && !runTiming.messageIds.length && !promptIsNewer ? lastTurn : timedTurn;

    return items.map((item, index) => {
      const { key } = item;
      const isLeaving = item.kind === 'inlineQuestion' && questionLeaves;
      const enters = index >= items.length - ENTERING_ROWS && !this.blocks.isInitial(key);
      return {
        key,
        item,
        streaming: item === streamingTurn || key === streamingMessageId,
        showArtifacts: item === lastTurn,
        runTiming: (item === runTurn && runTiming) || undefined,
        motion: isLeaving ? 'leave' : enters ? 'enter' : 'none',
        reservesRoom: key === sentPromptId,
      };
    });
  }
}

function showsMessage(item: MessageListItem, messageId: string): boolean {
  if (item.kind === 'single') return item.message.info.id === messageId;
  return item.kind === 'assistantGroup' && item.messages.some(({ info }) => info.id === messageId);
}

/** Undefined when more has changed than the parts of one agent message. */
function withChangedParts(
  sections: Section[],
  before: readonly SessionMessage[],
  after: readonly SessionMessage[],
): Section[] | undefined {
  if (before.length !== after.length) return undefined;
  const index = after.findIndex((message, place) => message !== before[place]);
  const [old, changed] = [before[index], after[index]];
  if (!old || !changed) return sections;
  if (old.info !== changed.info || after.findLastIndex((message, place) => message !== before[place]) !== index) {
    return undefined;
  }
  const changeRow = (row: Row): Row | undefined => {
    if (row.item.kind !== 'assistantGroup') return undefined;
    const messages = withLastChanged(row.item.messages, (message) => (message === old ? changed : undefined));
    return messages && { ...row, item: { ...row.item, messages } };
  };
  return withLastChanged(sections, (section) => changeBlock(section, (block) => changeBlock(block, changeRow)));
}

function changeBlock<Item>(block: Block<Item>, change: (item: Item) => Item | undefined): Block<Item> | undefined {
  const items = withLastChanged(block.items, change);
  return items && { ...block, items };
}

/** Replaces the last entry for which `change` gives a value. Undefined when there is none. */
function withLastChanged<Entry>(entries: Entry[], change: (entry: Entry) => Entry | undefined): Entry[] | undefined {
  for (let index = entries.length - 1; index >= 0; index--) {
    const changed = change(entries[index] as Entry);
    if (changed) return entries.with(index, changed);
  }
  return undefined;
}
