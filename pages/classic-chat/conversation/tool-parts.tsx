/*
 * Draws the tool calls inside an answer, with one view for each supported tool tag. A caller looks
 * up the tag in TOOL_PARTS and passes the parameters of the call, which may still be incomplete
 * while the answer streams, so the views fall back to empty text. Commands, file writes, questions
 * and plans can offer buttons, and a click travels through onFeedback as a value together with the
 * tag of its tool. Code and diffs are shown through the Markdown view, inside a fence built to fit
 * them.
 */
import type { ChatPart, ParsedEntry } from '@velmor/shared/actions/cloud-chat';
import type { SearchResult } from '@velmor/shared/search-result';
import { Search } from 'lucide-react';
import type { ComponentType, ReactNode } from 'react';
import { MarkdownView } from '../../conversation/markdown/markdown-view.tsx';
import { cn } from '../../shell/base/class-names.ts';
import { type MessageKey, useTranslation } from '../../shell/base/translation.ts';
import { useShowSources } from '../sources/show-sources.ts';

/** The user's choice in an interactive part. */
export interface PartFeedback {
  /**
   * The text of the chosen option, or yes or no for an approval. It is never the translated label.
   */
  value: string;
  /**
   * The tag of the tool that asked, such as execute_command.
   */
  type: string;
}

export interface ToolPartProps {
  params: ChatPart['params'];
  searchResultList: SearchResult[];
  /** The answer is still growing. Until it is complete, it takes no choice. */
  streaming: boolean;
  /** The next message, which may contain the user's choice. */
  nextEntry?: ParsedEntry;
  onFeedback(feedback: PartFeedback): void;
}

/** The views by the tag of their tool. Other tools show nothing. */
export const TOOL_PARTS: Record<string, ComponentType<ToolPartProps>> = {
  search_result: SearchPart,
  execute_command: CommandPart,
  write_to_file: WriteFilePart,
  // Of the Markdown views here, only this one gets the search results, as the list its references
  // point to.
  attempt_completion: ({ params, searchResultList, streaming }) => (
    <MarkdownView source={params.result} refererList={searchResultList} streaming={streaming} />
  ),
  ask_followup_question: FollowupQuestionPart,
  use_mcp_tool: McpToolPart,
  plan_mode_respond: PlanPart,
  replace_in_file: ReplaceInFilePart,
  browser_action: BrowserActionPart,
};

function SearchPart({ searchResultList }: ToolPartProps) {
  const { t } = useTranslation();
  const showSources = useShowSources();
  // The count picks the label: with 0 results it says that the search is going on, with 3 it names
  // the number.
  const count = searchResultList.length;
  return (
    <button
      type="button"
      onClick={() => showSources(searchResultList)}
      className="flex h-7 w-fit items-center gap-1.5 rounded-6 bg-surface-2 px-2 text-cap text-ink-2 transition-colors hover:bg-surface-3"
    >
      <Search size={12} />
      {count > 0 ? t('chat.searchedWebsCount', { count }) : t('chat.searching')}
    </button>
  );
}

/**
 * The approval parameter is text and has three cases. With "false" the command is announced as
 * running and has no buttons. While it is empty or absent, the command is announced as needed,
 * still without buttons. Any other text, such as "true", adds the buttons for yes and no.
 */
function CommandPart({ params, streaming, onFeedback }: ToolPartProps) {
  const { t } = useTranslation();
  const { command = '', requires_approval: approval = '' } = params;
  const runs = approval === 'false';
  return (
    <div>
      <p>{t(runs ? 'chat.iAmExecuting' : 'chat.iNeedToExecute')}</p>
      <CodeBlock language="shell" code={command} />
      {!runs && approval !== '' && (
        <ApprovalOptions disabled={streaming} onChoose={(value) => onFeedback({ value, type: 'execute_command' })} />
      )}
    </div>
  );
}

/**
 * The buttons wait until the approval parameter has some text, and stay disabled until the answer
 * is complete.
 */
function WriteFilePart({ params, streaming, onFeedback }: ToolPartProps) {
  const { t } = useTranslation();
  const { path = '', content = '', requires_approval: approval = '' } = params;
  return (
    <div>
      <CodeBlock language="text" code={content} />
      <TintedBox>
        <p>{t('chat.iAmWritingFile')}</p>
        <Detail label="chat.filePath" value={path} />
        {approval !== '' && (
          <ApprovalOptions disabled={streaming} onChoose={(value) => onFeedback({ value, type: 'write_to_file' })} />
        )}
      </TintedBox>
    </div>
  );
}

/**
 * Only informs: it takes no feedback callback, so the user has nothing to choose here.
 */
function ReplaceInFilePart({ params: { path = '', diff = '' } }: ToolPartProps) {
  const { t } = useTranslation();
  return (
    <TintedBox>
      <p>{t('chat.weWillRewriteFile')}</p>
      <Detail label="chat.filePath" value={path} />
      <CodeBlock language="txt" code={diff} />
    </TintedBox>
  );
}

/**
 * The arguments are shown as the text that arrived, without parsing, so JSON that is cut off in
 * the middle of a stream can't break the view.
 */
function McpToolPart({ params }: ToolPartProps) {
  const { t } = useTranslation();
  return (
    <TintedBox>
      <ul className="list-disc pl-5">
        <li>
          <Detail label="chat.usingMcpService" value={params.server_name} />
        </li>
        <li>
          <Detail label="chat.toolLabel" value={params.tool_name} />
        </li>
        <li>{t('chat.paramsLabel')}</li>
      </ul>
      <CodeBlock language="json" code={params.arguments ?? ''} />
    </TintedBox>
  );
}

/**
 * Here value is the name of the parameter to show, not the text itself. For the action click, the
 * second line is the click label followed by params.coordinate.
 */
const BROWSER_ACTIONS: Record<string, { label: MessageKey; value?: string }> = {
  launch: { label: 'chat.browserOpenPage', value: 'url' },
  click: { label: 'chat.browserClick', value: 'coordinate' },
  type: { label: 'chat.browserInput', value: 'text' },
  scrollDown: { label: 'chat.browserScrollDown' },
  scrollUp: { label: 'chat.browserScrollUp' },
  close: { label: 'chat.browserClose' },
};

function BrowserActionPart({ params }: ToolPartProps) {
  const { t } = useTranslation();
  const { action = '' } = params;
  // An action that is not in the table gives no detail, and the view then shows just its name.
  const detail = BROWSER_ACTIONS[action];
  return (
    <TintedBox>
      <p>{t('chat.weWillBrowserOp')}</p>
      <Detail label="chat.browserAction" value={action} />
      {detail && <Detail label={detail.label} value={params[detail.value ?? '']} />}
    </TintedBox>
  );
}

/**
 * Any answer found in the next message locks the buttons, even one that matches no option; then
 * none appears pressed. Without an answer, they open as soon as the streaming ends.
 */
function FollowupQuestionPart({ params, streaming, nextEntry, onFeedback }: ToolPartProps) {
  const options = readOptions(params.options);
  const answer = answerIn(nextEntry, options);
  return (
    <div>
      <MarkdownView source={params.question} streaming={streaming} />
      <Options
        options={options}
        chosen={answer}
        disabled={streaming || answer !== undefined}
        onChoose={(value) => onFeedback({ value, type: 'ask_followup_question' })}
      />
    </div>
  );
}

/** The user's choice is stored as a part of its own, or as the question that the host has made from it. */
function answerIn(entry: ParsedEntry | undefined, options: readonly { value: string }[]): string | undefined {
  // A marked answer wins over the text of the question. An empty one still counts as an answer,
  // because only undefined means that there is none.
  const marked = entry?.list.find(({ name }) => name === 'answer')?.params.content?.trim();
  if (marked !== undefined || entry?.role !== 'user') return marked;
  // Both sides are trimmed to compare, but the option is returned as written, since the button is
  // marked by strict equality. The question "Blue" finds the option "Blue " and returns it with
  // its space. Text that matches no option gives undefined.
  const asked = entry.list[0]?.content?.trim();
  return options.find(({ value }) => value.trim() === asked)?.value;
}

/**
 * Takes no account of the next message, so no option is shown as chosen.
 */
function PlanPart({ params, streaming, onFeedback }: ToolPartProps) {
  return (
    <div>
      <MarkdownView source={params.response} streaming={streaming} />
      <Options
        options={readOptions(params.options)}
        disabled={streaming}
        onChoose={(value) => onFeedback({ value, type: 'plan_mode_respond' })}
      />
    </div>
  );
}

/**
 * The values sent back stay yes and no in every language; only the labels are translated.
 */
function ApprovalOptions(props: Pick<OptionsProps, 'disabled' | 'onChoose'>) {
  const { t } = useTranslation();
  const options = [
    { value: 'yes', label: t('common.yes') },
    { value: 'no', label: t('common.no') },
  ];
  return <Options {...props} options={options} joined />;
}

/**
 * The values must differ from each other, because they serve as React keys and decide which button
 * is pressed.
 */
interface OptionsProps {
  options: readonly { value: string; label: string }[];
  chosen?: string;
  disabled?: boolean;
  joined?: boolean;
  onChoose(value: string): void;
}

function Options({ options, chosen, disabled = false, joined = false, onChoose }: OptionsProps) {
  // Leaves out the wrapper too, whose top margin would otherwise show as a gap.
  if (options.length === 0) return null;
  return (
    <div className={cn('mt-3 flex flex-wrap', !joined && 'gap-2')}>
      {options.map(({ value, label }) => (
        <button
          type="button"
          key={value}
          disabled={disabled}
          aria-pressed={chosen === value}
          onClick={() => onChoose(value)}
          className={cn(
            'min-h-8 max-w-full border border-line-2 px-3.5 py-1 text-left text-row transition-colors wrap-anywhere enabled:hover:bg-hover disabled:text-ink-3',
            joined ? 'not-first:-ml-px first:rounded-l-6 last:rounded-r-6' : 'rounded-6',
            'aria-pressed:border-accent-line aria-pressed:bg-accent-soft aria-pressed:text-accent-ink',
          )}
        >
          {label}
        </button>
      ))}
    </div>
  );
}

function TintedBox({ children }: { children: ReactNode }) {
  return <div className="mt-2 rounded-8 border border-tool-line bg-tool-soft p-3 text-row">{children}</div>;
}

/**
 * Nothing is put between label and value, so the translated label has to bring its own colon or
 * space.
 */
function Detail({ label, value = '' }: { label: MessageKey; value?: string }) {
  const { t } = useTranslation();
  return (
    <p className="wrap-anywhere">
      {t(label)}
      {value}
    </p>
  );
}

/** The fence is longer than any in the code, so the code cannot end the block. */
function CodeBlock({ language, code }: { language: string; code: string }) {
  // The 2 gives a fence of at least three backticks. If the longest run in the code has three, the
  // fence gets four.
  const longest = Math.max(2, ...(code.match(/`+/g) ?? []).map(({ length }) => length));
  const fence = '`'.repeat(longest + 1);
  return <MarkdownView className="not-first:mt-2" source={`${fence}${language}\n${code}\n${fence}`} />;
}

/** Reads the options. Anything but a JSON list gives no buttons. */
function readOptions(text = ''): { value: string; label: string }[] {
  // Missing text and a list that is still streaming, such as ["Red","Bl, both fail to parse and
  // end in the catch, so the buttons appear only once the list is complete.
  try {
    const options: unknown = JSON.parse(text);
    // Entries become strings before duplicates are dropped, so [1,"1",2] gives the two options 1
    // and 2 and the values stay unique.
    return Array.isArray(options) ? [...new Set(options.map(String))].map((value) => ({ value, label: value })) : [];
  } catch {
    return [];
  }
}
