/*
 * Draws a tool call as a box whose header names the tool and its status, and which opens to
 * separate input and output sections. Some calls leave that path early: an automation proposal
 * gets its own card, a to-do update is hidden and a to-do read is a small chip, all unless they
 * failed. Contents are formatted only once their section is open, and output is then drawn either
 * as plain text or as Markdown. A second, smaller component shows just the icon and label.
 */
import { CircleCheck, CircleX, ListChecks } from 'lucide-react';
import { memo, type ReactNode, useMemo, useState } from 'react';
import { hasFailedCommand, type ToolPart, toolPartState } from '../../session/model/runtime/message-model.ts';
import { cn } from '../../shell/base/class-names.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { Spinner } from '../../shell/kit/spinner.tsx';
import { MarkdownView } from '../markdown/markdown-view.tsx';
import { proposalFromToolPart } from '../proposals/automation-proposal.ts';
import { AutomationProposalCard } from '../proposals/automation-proposal-card.tsx';
import { CHIP } from './chip-look.ts';
import { BoxHeader, Chevron } from './disclosure.tsx';
import { LongText } from './long-text.tsx';
import { describeToolCall, formatToolInput, formatToolValue, isPlainOutput, toolCallLabel } from './tool-labels.ts';

/** Parsing a longer output as Markdown would block the page, so it is shown as plain text. */
const MAX_MARKDOWN_OUTPUT_CHARS = 50_000;

/**
 * The memo skips a parent's re-render while the part is the same object, so an update has to
 * arrive as a new object to be seen.
 */
export const ToolCallBlock = memo(function ToolCallBlock({ part }: { part: ToolPart }) {
  const { t } = useTranslation();
  const state = toolPartState(part);
  // This means that the tool itself failed. A command that ended badly is still "done": its header
  // gets the error icon, but its section remains an output.
  const failed = state === 'error';
  const [open, setOpen] = useState(false);
  const [inputOpen, setInputOpen] = useState(false);
  // Read only at mount: a call that has already failed starts with its error open, while one that
  // fails later leaves the section as it was.
  const [resultOpen, setResultOpen] = useState(failed);

  // The early returns begin here, below all hooks, because a call can move from one to another as
  // its state changes. A failed call skips them, so that its error can be read.
  const proposal = !failed && proposalFromToolPart(part);
  if (proposal) return <AutomationProposalCard proposal={proposal} />;
  if (!failed && part.tool === 'todowrite') return null;
  if (!failed && part.tool === 'todoread') {
    return (
      <div className="flex h-9 items-center">
        <span className={cn(CHIP, 'h-6 gap-1.5 border-tool-line bg-tool-soft px-2')}>
          <ListChecks size={14} className="shrink-0 text-ink-2" />
          {toolCallLabel(part.tool, t)}
          <ToolStatusIcon state={state} />
        </span>
      </div>
    );
  }

  // Label and title differ for skills and MCP tools, whose label is built from the tool name or
  // input; the header then shows both.
  const { label, title, Icon } = describeToolCall(part, t);
  // A part may have no state yet, and then counts as having neither input nor output.
  const { input, output, error } = part.state ?? {};
  const hasInput = hasValue(input);
  // A failed call gets its section even if it brought no error text.
  const hasResult = failed || hasValue(output);
  return (
    <div className="shrink-0 overflow-hidden rounded-8 border border-tool-line bg-tool-soft">
      <BoxHeader open={open} onClick={() => setOpen(!open)}>
        <Icon size={14} className="shrink-0 text-ink-2" />
        <span className="truncate [font-variant-ligatures:none] [text-autospace:no-autospace]">{label}</span>
        {title !== label && <span className="shrink-4 truncate text-cap text-ink-3">{title}</span>}
        <ToolStatusIcon state={state === 'done' && hasFailedCommand(part) ? 'error' : state} />
      </BoxHeader>
      {open && (hasInput || hasResult) && (
        <div className="border-tool-line border-t px-3 py-1.5">
          {hasInput && (
            <Section title={t('toolCall.input')} open={inputOpen} onToggle={setInputOpen} className="max-h-60">
              <ToolInput tool={part.tool} input={input} />
            </Section>
          )}
          {hasResult && (
            <Section
              title={t(failed ? 'toolCall.error' : 'toolCall.output')}
              open={resultOpen}
              onToggle={setResultOpen}
              className="max-h-80"
            >
              {failed ? <LongText text={formatToolValue(error)} className="text-bad" /> : <ToolOutput part={part} />}
            </Section>
          )}
        </div>
      )}
    </div>
  );
});

/** A tool call in a one-line summary of a message. */
export function ToolChip({ part }: { part: ToolPart }) {
  const { t } = useTranslation();
  const { label, Icon } = describeToolCall(part, t);
  return (
    <span title={label} className={cn(CHIP, 'max-w-32')}>
      <Icon size={14} className="shrink-0 text-ink-2" />
      <span className="truncate">{label}</span>
    </span>
  );
}

/**
 * The label is the bare state word, untranslated, and is part of the header button's accessible
 * name. The tests find rows by it.
 */
function ToolStatusIcon({ state }: { state: ReturnType<typeof toolPartState> }) {
  return (
    <span role="img" aria-label={state} className="shrink-0">
      {state === 'running' && <Spinner size={14} />}
      {state === 'error' && <CircleX size={14} className="text-bad" />}
      {state === 'done' && <CircleCheck size={14} className="text-ok" />}
    </span>
  );
}

interface SectionProps {
  title: string;
  open: boolean;
  /**
   * Receives the wanted state and not a click event, so a state setter can be passed directly.
   */
  onToggle: (open: boolean) => void;
  className: string;
  children: ReactNode;
}

/**
 * The children are handed over as elements but rendered only while open, so ToolInput and
 * ToolOutput do no formatting before that. Closing unmounts them, and their memoised text goes
 * with them.
 */
function Section({ title, open, onToggle, className, children }: SectionProps) {
  return (
    <>
      <button
        type="button"
        aria-expanded={open}
        onClick={() => onToggle(!open)}
        className="flex h-6 w-full items-center gap-1 rounded-4 text-cap text-ink-2 -outline-offset-1 hover:text-ink-1"
      >
        <Chevron open={open} className="size-3" />
        {title}
      </button>
      {open && <div className={cn('mb-1 ml-4 overflow-auto', className)}>{children}</div>}
    </>
  );
}

function ToolInput({ tool, input }: { tool: string; input: unknown }) {
  const text = useMemo(() => formatToolInput(tool, input), [tool, input]);
  return <LongText text={text} className="text-ink-2" />;
}

function ToolOutput({ part }: { part: ToolPart }) {
  const output = part.state?.output;
  const text = useMemo(() => formatToolValue(output), [output]);
  // The length is tested first, so a huge output is not parsed as JSON just to learn that it is
  // plain. Exactly 50,000 characters still go on to the second test.
  const isPlain = useMemo(
    () => text.length > MAX_MARKDOWN_OUTPUT_CHARS || isPlainOutput(part.tool, text),
    [part.tool, text],
  );
  if (isPlain) return <LongText text={text} className="text-ink-3" />;
  return (
    <MarkdownView
      source={text}
      messageId={part.messageID}
      partId={part.id}
      className="font-mono text-cap text-ink-3 [font-variant-ligatures:none] [text-autospace:no-autospace]"
    />
  );
}

/**
 * Only missing values and the empty string count as nothing; 0, false and an empty object still
 * get a section.
 */
function hasValue(value: unknown): boolean {
  return value !== undefined && value !== null && value !== '';
}
