/*
 * Renders one agent turn from the messages between two prompts. `readTurn` splits their parts into
 * timeline steps, the answer, widgets, proposals, errors and a failure text, and the group lays
 * these out in that order under one frame. Whether the run is still active decides much of the
 * output: the diff, the artifacts and the row of buttons wait until it has ended. The component
 * keeps no state of its own, so the props alone decide what it shows.
 */
import type { MessagePart, RunTiming, SessionMessage } from '../../session/model/runtime/message-model.ts';
import { cn } from '../../shell/base/class-names.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { MessageArtifactsStrip, TurnArtifactsCard } from '../artifacts/artifacts-strip.tsx';
import { MarkdownView } from '../markdown/markdown-view.tsx';
import { CopyButton } from '../parts/copy-button.tsx';
import { PartView } from '../parts/part-view.tsx';
import { TokenBadge } from '../parts/token-badge.tsx';
import { ActionRow, AgentFrame } from './agent-frame.tsx';
import { spanOfMessages } from './elapsed-time.ts';
import { DeleteButton, ForkButton, type MessageViewProps, ModelLabel } from './message-actions.tsx';
import { ThinkingPanel } from './thinking-panel.tsx';
import { readTurn, totalUsage } from './turn-content.ts';

interface AssistantMessageGroupProps extends MessageViewProps {
  messages: readonly SessionMessage[];
  /** Set only for the turn of the current or last run. */
  runTiming?: RunTiming;
  /** Also show the session's artifacts that belong to no message. */
  showArtifacts?: boolean;
}

/** One turn: all assistant messages between two prompts. */
export function AssistantMessageGroup(props: AssistantMessageGroupProps) {
  const { messages, skills, streaming = false, runTiming, showArtifacts = false } = props;
  const turn = readTurn(messages);
  const { answer, answerPart, steps, widgetParts, proposalParts, errorParts, failure } = turn;
  // The sum covers all four lists, and any one entry keeps the turn. A turn whose only part is a
  // `session-diff` counts as empty, because that part is in none of them.
  if (!answer && !failure && steps.length + widgetParts.length + proposalParts.length + errorParts.length === 0)
    return null;

  // `runTiming` wins over `streaming` when both are given. The span of the messages is used only
  // after the end, and a span of 0 (times missing, or more than an hour apart) falls through to
  // `durationMs`.
  const active = runTiming ? runTiming.active : streaming;
  // The times of the messages are still known after a reload, so an ended turn always shows the same duration.
  const elapsedMs = (!active && spanOfMessages(messages)) || runTiming?.durationMs;
  const messageIds = messages.map(({ info }) => info.id);
  // The first message's id marks the whole turn in the DOM. The key on the answer remounts its
  // view when a later text part becomes the answer.
  return (
    <AgentFrame data-message-id={messageIds[0]}>
      <ThinkingPanel
        steps={steps}
        active={active}
        foldable={turn.hasAnswer}
        elapsedMs={elapsedMs}
        onFileClick={props.onFileClick}
      />
      {answerPart && (
        <MarkdownView
          key={answerPart.id}
          source={answer}
          skills={skills}
          streaming={active && !turn.answerIsWhole}
          messageId={answerPart.messageID}
          partId={answerPart.id}
          enableLocalFileLinks
        />
      )}
      {widgetParts.map(viewOf)}
      {proposalParts.map(viewOf)}
      {!active && (
        <>
          {turn.diffPart && viewOf(turn.diffPart)}
          <MessageArtifactsStrip messageID={messageIds} parts={turn.visibleParts} />
          {showArtifacts && <TurnArtifactsCard show />}
        </>
      )}
      {errorParts.map(viewOf)}
      {failure && (
        <p
          className={cn(
            'select-text rounded-8 px-3 py-2 text-row wrap-anywhere',
            failure.kind === 'aborted' ? 'bg-warn-soft text-warn' : 'bg-bad-soft text-bad',
          )}
        >
          {failure.text}
        </p>
      )}
      {!active && <TurnActions {...props} answer={answer} />}
    </AgentFrame>
  );
}

/**
 * Passed straight to `map`, so the key has to be set here.
 */
function viewOf(part: MessagePart) {
  return <PartView key={part.id} part={part} />;
}

function TurnActions(props: AssistantMessageGroupProps & { answer: string }) {
  const { messages, answer, onDelete, mayDelete, onForkMessage } = props;
  const { t } = useTranslation();
  // Fork and the model label use the last message, while delete and the token sum take all of
  // them. The group has already returned null for an empty list, so the check below mainly narrows
  // the type.
  const last = messages.at(-1)?.info;
  if (!last) return null;
  return (
    <ActionRow>
      {answer && <CopyButton text={answer} title={t('messageBubble.copy')} />}
      {onDelete && <DeleteButton messageIds={messages.map(({ info }) => info.id)} {...{ onDelete, mayDelete }} />}
      {onForkMessage && <ForkButton onClick={() => onForkMessage(last.id)} />}
      <ModelLabel info={last} />
      <TokenBadge {...totalUsage(messages)} className="ml-2.5" />
    </ActionRow>
  );
}
