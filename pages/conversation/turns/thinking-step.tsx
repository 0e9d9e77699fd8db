/*
 * Draws one block of the timeline as a row with a coloured dot and a body that depends on the
 * block's kind. Reasoning, files and groups of several tool calls sit in a box that starts folded,
 * while text, widgets and a single call are shown directly. Rows are memoised by content, so
 * during a run only the blocks that changed are drawn again. Each box holds its own open state,
 * which lasts as long as the row keeps its key.
 */
import { FileText, Lightbulb, Wrench } from 'lucide-react';
import { memo, type ReactNode, useState } from 'react';
import { shallow } from 'zustand/shallow';
import { cn } from '../../shell/base/class-names.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { MarkdownView } from '../markdown/markdown-view.tsx';
import { useOpenForHit } from '../markdown/message-search-context.ts';
import { fileUrlOfPart } from '../model/file-addresses.ts';
import { BoxHeader } from '../parts/disclosure.tsx';
import { FileChip } from '../parts/file-chip.tsx';
import type { FileClickHandler } from '../parts/open-file.ts';
import { ToolCallBlock } from '../parts/tool-call-block.tsx';
import { VisualWidgetPart } from '../parts/visual-widget-part.tsx';
import type { PartBlock } from './part-blocks.ts';

/**
 * The `Record` type demands an entry for each kind, so a new kind of block does not compile
 * without a dot here.
 */
const DOTS: Record<PartBlock['kind'], string> = {
  reasoning: 'bg-think',
  text: 'mt-2 bg-control',
  'tool-group': 'bg-dot-run',
  file: 'bg-accent',
  'visual-widget': 'bg-dot-ok',
};

interface ThinkingStepProps {
  seg: PartBlock;
  onFileClick?: FileClickHandler;
}

/**
 * The second argument replaces React's comparison of props, and true skips the render. A new prop
 * must be added to it, or a change of that prop alone would not reach the screen.
 */
export const ThinkingStep = memo(
  function ThinkingStep(props: ThinkingStepProps) {
    return (
      <TimelineRow dot={DOTS[props.seg.kind]}>
        <StepBody {...props} />
      </TimelineRow>
    );
  },
  // The blocks are made anew for every token of the turn.
  (a, b) => a.onFileClick === b.onFileClick && shallow(contentOf(a.seg), contentOf(b.seg)),
);

/** A dot on the timeline, with its content on the right. */
export function TimelineRow({ dot, children }: { dot: string; children: ReactNode }) {
  return (
    <li className="relative flex items-start gap-4 pl-0.5">
      <span className={cn('mt-3.5 size-1.75 shrink-0 rounded-full ring-2 ring-surface', dot)} />
      <div className="min-w-0 flex-1">{children}</div>
    </li>
  );
}

function StepBody({ seg, onFileClick }: ThinkingStepProps) {
  const { t } = useTranslation();
  switch (seg.kind) {
    // Not in a box, so there is nothing for a search hit to open at this level. Long text scrolls
    // inside its own height limit.
    case 'text':
      return (
        <MarkdownView
          source={seg.text}
          messageId={seg.messageId}
          partId={seg.id}
          className="max-h-60 overflow-y-auto text-ink-1 text-ui/[1.65]"
        />
      );
    // `seg.id` is the id of the block's first part, also when several reasoning parts were joined.
    // The box and the Markdown view get the same id, so a hit that opens the box belongs to the
    // text inside it.
    case 'reasoning':
      return (
        <StepBox
          partId={seg.id}
          className="border-think-line bg-think-soft"
          header={
            <span className="flex items-center gap-2 text-cap text-think uppercase">
              <Lightbulb size={14} />
              {t('assistantThinking.reasoning')}
            </span>
          }
        >
          <MarkdownView
            source={seg.text}
            messageId={seg.messageId}
            partId={seg.id}
            className="max-h-60 overflow-y-auto px-3 pb-2.5 text-cap/[1.6] text-ink-3"
          />
        </StepBox>
      );
    // No `partId` is passed, so the search does not open this box.
    case 'file':
      return (
        <StepBox
          className="border-accent-line bg-accent-soft"
          header={
            <span className="flex items-center gap-2 text-accent-ink text-cap uppercase">
              <FileText size={14} />
              {t('assistantThinking.file')}
            </span>
          }
        >
          <div className="px-3 pt-0.5 pb-2.5">
            <FileChip
              url={fileUrlOfPart(seg.part)}
              filename={seg.part.filename}
              mime={seg.part.mime}
              onFileClick={onFileClick}
            />
          </div>
        </StepBox>
      );
    case 'visual-widget':
      return <VisualWidgetPart part={seg.part} />;
    case 'tool-group': {
      const calls = seg.parts.map((part) => <ToolCallBlock key={part.id} part={part} />);
      // A single call needs no box with a count around it, only the height limit. From two calls
      // on, they share one folded box whose header shows how many there are.
      if (calls.length === 1) return <div className="max-h-90 overflow-y-auto">{calls}</div>;
      return (
        <StepBox
          className="max-h-90 border-tool-line bg-tool-soft"
          header={
            <>
              <Wrench size={14} className="text-ink-2" />
              {t('assistantThinking.toolGroup', { count: calls.length })}
            </>
          }
        >
          {/* Rows split by lines, in place of boxes inside a box. */}
          <div className="overflow-y-auto *:rounded-none *:border-tool-line *:border-x-0 *:border-t *:border-b-0 *:has-[>span]:px-3">
            {calls}
          </div>
        </StepBox>
      );
    }
  }
}

interface StepBoxProps {
  header: ReactNode;
  /** The part whose text is inside. The box opens when the search comes to it. */
  partId?: string;
  className: string;
  children: ReactNode;
}

function StepBox({ header, partId, className, children }: StepBoxProps) {
  // Starts folded, also while the run is active.
  const [open, setOpen] = useState(false);
  // The hook is called in any case, as hooks must be; without a part it gets an empty list.
  useOpenForHit(partId ? [partId] : [], () => setOpen(true));
  // The children are mounted only while the box is open, so folded reasoning costs no Markdown
  // rendering, and state inside the children is lost on folding.
  return (
    <div className={cn('flex flex-col overflow-hidden rounded-8 border', className)}>
      <BoxHeader open={open} onClick={() => setOpen(!open)}>
        {header}
      </BoxHeader>
      {open && children}
    </div>
  );
}

/**
 * The values that `shallow` compares one by one. Parts are compared by reference, so a changed
 * part must arrive as a new object to be drawn again. A group that grows from two calls to three
 * differs in length. Text is compared by value, because joining parts builds a new but equal
 * string each time.
 */
function contentOf(block: PartBlock): unknown[] {
  if (block.kind === 'tool-group') return block.parts;
  return 'part' in block ? [block.part] : [block.kind, block.text];
}
