/*
 * Draws the messages that stand outside an assistant turn, in a form chosen by role. The parts are
 * first reduced to the visible ones, and a message with none left renders nothing. A user message
 * becomes a bubble with its actions below, a system message a centred note, and any other role
 * gets the frame of an agent. The bubble and the frame catch copy events and send them through one
 * function, which puts tidied plain text on the clipboard.
 */
import { MessageCircleQuestionMark, RotateCcw } from 'lucide-react';
import type { ClipboardEvent } from 'react';
import type { MessagePart, SessionMessage } from '../../session/model/runtime/message-model.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { IconButton } from '../../shell/kit/icon-button.tsx';
import { MessageArtifactsStrip } from '../artifacts/artifacts-strip.tsx';
import { renderContentBlocks } from '../parts/content-blocks.tsx';
import { CopyButton } from '../parts/copy-button.tsx';
import { copyTextToClipboard, domToCopyText } from '../parts/copy-text.ts';
import { TokenBadge } from '../parts/token-badge.tsx';
import { ActionRow, AgentFrame } from './agent-frame.tsx';
import { DeleteButton, ForkButton, type MessageViewProps, ModelLabel } from './message-actions.tsx';
import { BETWEEN_PIECES, isVisibleInBubble, readPrompt, splitMessageMarkers, textsOf } from './message-markers.ts';
import { SearchedText } from './searched-text.tsx';
import { CapabilityChips, UserAttachmentList } from './user-content.tsx';

interface UserMessageBubbleProps extends MessageViewProps {
  message: SessionMessage;
  /** Gets the prompt's text with its attachment markers. */
  onResend?: (text: string) => void;
}

/**
 * `visibleParts` is never empty here. `message.parts` stays unfiltered next to it, and the
 * artifacts strip reads that one.
 */
type BubbleProps = UserMessageBubbleProps & { visibleParts: MessagePart[] };

/** A message that is not part of an assistant turn: a prompt, a note of the runtime, or one of an unknown role. */
export function UserMessageBubble(props: UserMessageBubbleProps) {
  const { info, parts } = props.message;
  const visibleParts = parts.filter(isVisibleInBubble);
  if (visibleParts.length === 0) return null;
  if (info.role === 'user') return <Prompt {...props} visibleParts={visibleParts} />;
  if (info.role !== 'system') return <OtherMessage {...props} visibleParts={visibleParts} />;

  // Several texts become one note with a line for each. Parts that are visible but hold just white
  // space must not leave an empty paragraph.
  const note = textsOf(visibleParts).join('\n');
  if (note.trim() === '') return null;
  return (
    <p className="mx-auto max-w-[85%] select-text whitespace-pre-wrap text-center text-cap text-ink-3 italic wrap-anywhere">
      {note}
    </p>
  );
}

/**
 * Shows either an answered question or the chips and the content, never both. The actions wait
 * until streaming has ended and need some visible text, so a prompt of files alone has no buttons.
 */
function Prompt(props: BubbleProps) {
  const { message, visibleParts, skills = [], streaming, onResend, onDelete, mayDelete, onFileClick } = props;
  const { t } = useTranslation();
  const { id } = message.info;
  // The result holds the prompt in several forms. `visibleText` is what the copy button takes,
  // without attachment markers; `textToResend` keeps them, so that a resent prompt still has its
  // files; `body` is drawn, with the chips for MCP and skills shown separately.
  const prompt = readPrompt(visibleParts, skills);
  const { mcp, skills: mentioned, body, visibleText, questionAnswer, texts } = prompt;
  return (
    <article
      data-message-id={id}
      data-prompt=""
      className="group/prompt relative flex scroll-mt-2.5 justify-end pr-(--end-inset)"
      onCopyCapture={(event) => copySelection(event, String)}
    >
      <div className="max-h-125 max-w-[85%] select-text overflow-y-auto rounded-12 bg-bubble px-3.5 py-2">
        {questionAnswer ? (
          <QuestionAnswer {...questionAnswer} partId={texts[0]?.partId ?? ''} />
        ) : (
          <>
            {(mcp || mentioned.length > 0) && (
              <div className="flex flex-wrap items-center gap-1 py-px not-last:mb-1">
                <CapabilityChips mcp={mcp} skills={mentioned} />
              </div>
            )}
            <UserAttachmentList parts={body} streaming={streaming} onFileClick={onFileClick} />
          </>
        )}
      </div>
      {!streaming && visibleText !== '' && (
        // Placed in the gap below the bubble, so that it needs no space.
        <div className="absolute top-full right-(--end-inset) z-1 flex gap-0.5 opacity-0 transition-opacity focus-within:opacity-100 group-hover/prompt:opacity-100">
          <CopyButton text={visibleText} title={t('messageBubble.copy')} />
          {onResend && (
            <IconButton size={24} title={t('messageBubble.resend')} onClick={() => onResend(prompt.textToResend)}>
              <RotateCcw size={14} />
            </IconButton>
          )}
          {onDelete && <DeleteButton messageIds={[id]} {...{ onDelete, mayDelete }} />}
        </div>
      )}
    </article>
  );
}

function QuestionAnswer({ question, answer, partId }: { question: string; answer: string; partId: string }) {
  const { t } = useTranslation();
  // Both strings are searched under one part id, so their positions must not overlap. The answer
  // is counted as if it followed the question and one separator: after `Keep it?`, with 8
  // characters, it starts at 8 plus the length of `BETWEEN_PIECES`.
  const answerStart = question.length + BETWEEN_PIECES.length;
  return (
    <div className="flex flex-col gap-1 whitespace-pre-wrap py-0.5 wrap-anywhere">
      <p className="flex items-center gap-1.5 text-accent-ink text-cap">
        <MessageCircleQuestionMark size={14} />
        {t('messageBubble.agentQuestionAnswer')}
      </p>
      <p className="text-ink-2 text-row">
        {t('messageBubble.question')}：<SearchedText text={question} partId={partId} />
      </p>
      <p className="text-[15px]/6">
        {t('messageBubble.answer')}：<SearchedText text={answer} partId={partId} start={answerStart} />
      </p>
    </div>
  );
}

/**
 * Has no bubble and no chips. Copying and deleting depend on visible text, whereas forking, the
 * model and the token count are offered without it. Its selections are copied through
 * `domToCopyText`, from a clone of the selected nodes, while a prompt uses the selection's own
 * string.
 */
function OtherMessage(props: BubbleProps) {
  const { message, visibleParts, streaming, onDelete, mayDelete, onForkMessage, onFileClick } = props;
  const { t } = useTranslation();
  const { info, parts } = message;
  // With an empty skill list no word is taken for a skill mention.
  const { visibleText } = splitMessageMarkers(visibleParts, []);
  return (
    <AgentFrame
      data-message-id={info.id}
      onCopyCapture={(event) =>
        copySelection(event, (selection) => domToCopyText(selection.getRangeAt(0).cloneContents()))
      }
    >
      {renderContentBlocks(visibleParts, {
        streaming,
        onFileClick,
        enableLocalFileLinks: true,
        // The key has to sit on the outermost element that is returned for a part.
        wrapPart: (element, key) => <div key={key}>{element}</div>,
      })}
      <MessageArtifactsStrip messageID={info.id} parts={parts} />
      {!streaming && (
        <ActionRow>
          {visibleText && <CopyButton text={visibleText} title={t('messageBubble.copy')} />}
          {visibleText && onDelete && <DeleteButton messageIds={[info.id]} {...{ onDelete, mayDelete }} />}
          {onForkMessage && <ForkButton onClick={() => onForkMessage(info.id)} />}
          <ModelLabel info={info} />
          <TokenBadge tokens={info.tokens} cost={info.cost} className="ml-2.5" />
        </ActionRow>
      )}
    </AgentFrame>
  );
}

/** Copies a selection inside one message as plain text, without the line breaks that its layout adds. */
function copySelection(event: ClipboardEvent<HTMLElement>, textOf: (selection: Selection) => string): void {
  // Runs in the capture phase, so before handlers of elements inside the message. Each early
  // return leaves the event untouched and the browser copies as usual.
  const { target, currentTarget: root } = event;
  // A copy event from inside these buttons is not about the selection and must pass through.
  if (target instanceof Element && target.closest('.code-copy-btn, .mermaid-copy-btn')) return;
  const selection = window.getSelection();
  // Both ends must lie inside this message. A selection that reaches into a neighbouring message
  // would otherwise be handled here as if it belonged to one.
  if (!selection?.rangeCount || !root.contains(selection.anchorNode) || !root.contains(selection.focusNode)) return;
  // Non-breaking spaces become ordinary ones, and line breaks at the end go: `a\n\nb\n\n` becomes
  // `a\n\nb`. The lookbehind lets a match begin only at the first break of a run, so long runs
  // inside the text are not tried again from each of their breaks.
  const text = textOf(selection)
    .replaceAll('\u00a0', ' ')
    .replace(/(?<!\n)\n+$/, '');
  if (text === '') return;
  // Without this the browser would put its own version of the selection on the clipboard as well.
  event.preventDefault();
  void copyTextToClipboard(text, event.clipboardData);
}
