/*
 * Lays out one open session: header, conversation, queue, requests and composer. Messages and
 * status come from the runtime, while prompts go out through `sending`, which also tells whether
 * the session is still opening or closed for good. Besides the layout, it brings back texts from
 * questions that ended unanswered: the question form stores them, and effects here move them into
 * the composer once it exists. The hooks at the end of the code hold the side panel's state and
 * choose the one notice above the composer.
 */
import { useCallback, useEffect, useId, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { MessageList } from '../../conversation/list/message-list.tsx';
import { WelcomeScreen } from '../../conversation/list/welcome-screen.tsx';
import { MessageSearchContext } from '../../conversation/markdown/message-search-context.ts';
import { cn } from '../../shell/base/class-names.ts';
import { useStableCallback } from '../../shell/base/stable-callback.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { dispatchWindowEvent } from '../../shell/base/window-events.ts';
import { CenteredSpinner } from '../../shell/kit/centered-spinner.tsx';
import { ConfirmDialog } from '../../shell/kit/confirm-dialog.tsx';
import { toast } from '../../shell/kit/toast.ts';
import { Composer, type ComposerHandle } from '../composer/composer.tsx';
import { PromptQueueList } from '../composer/prompt-queue-list.tsx';
import { MessageSearchBar } from '../header/message-search-bar.tsx';
import { SessionHeader } from '../header/session-header.tsx';
import { SessionSidePanel } from '../header/session-side-panel.tsx';
import { isRunningStatus } from '../model/runtime/message-model.ts';
import { deliveryProblem } from '../model/surface/queue-hold.ts';
import { RequestDock } from '../requests/request-dock.tsx';
import { takeUnansweredTexts } from '../requests/use-question-form.ts';
import type { SessionRuntimeResult } from '../runtime/use-session-runtime.ts';
import { useConversationSearch } from './state/use-conversation-search.ts';
import { useEngineRestart } from './state/use-engine-restart.ts';
import { useHeaderProps } from './state/use-header-props.ts';
import { useMessageFork } from './state/use-message-fork.ts';
import type { PromptSetup } from './state/use-prompt-setup.ts';
import type { Selection } from './state/use-selection.ts';
import type { SessionSending } from './state/use-session-sending.ts';
import type { SidePanelControls } from './state/use-side-panel.ts';

interface SessionViewProps {
  visible: boolean;
  selection: Selection;
  runtime: SessionRuntimeResult;
  setup: PromptSetup;
  sending: SessionSending;
  deleteAllowed: boolean;
  sidePanel: SidePanelControls;
}

/**
 * One open session; its state ends with the selection. It renders for every streamed token, and of its memoised
 * children only the message list may get new properties then.
 */
export function SessionView(props: SessionViewProps) {
  const { visible, selection, runtime, setup, sending, deleteAllowed, sidePanel } = props;
  const { t } = useTranslation();
  const { messages, status, permission, question } = runtime;
  // Includes the wait before a retry. The message list gets that case as not busy and reads it
  // from `status` instead.
  const running = isRunningStatus(status);
  const { opening } = sending;
  // No messages alone is not enough: a first prompt that is already running shows the list with
  // its status, and a session being opened shows the spinner.
  const empty = messages.length === 0 && !running && !opening;

  const panel = useSessionPanel();
  // Off while opening, when there is no conversation on screen to search.
  const search = useConversationSearch(messages, setup.skills, visible && !opening);
  const fork = useMessageFork(selection, runtime);
  // Asked at the moment of deleting, so it sees the latest status although its identity stays the
  // same. A refusal explains itself with a toast, so the caller needs only the result.
  const mayDelete = useStableCallback(() => {
    if (status.type !== 'idle') toast.info(t('session.deleteBusy'));
    return status.type === 'idle';
  });
  const restartDialog = useEngineRestart(selection, runtime);
  const headerProps = useHeaderProps(selection.workspaceId, runtime, setup.skills);
  const noticeProps = useNotice(runtime);
  const composer = useRef<ComposerHandle>(null);
  // A closed session can't take another prompt: the composer is disabled, resending is withdrawn,
  // and unanswered texts stay in storage instead of going into a field that can't send them.
  const closed = sending.barrier === 'ended' || sending.barrier === 'past-execution';
  const { sessionId } = selection;
  // While the session is being loaded, it counts as idle.
  const isLoaded = !opening && !runtime.loading && !runtime.error;
  // A stored text belongs to an ended question only if no question is waiting, as
  // takeUnansweredTexts requires. Before loading has finished, a missing question proves nothing,
  // because the server may still report one, and taking the texts then would empty a form that is
  // about to return.
  const waitsForNothing = isLoaded && status.type === 'idle' && !question && !closed;
  const takeTexts = useStableCallback(() => {
    // They stay where they are until there is a field for them.
    const text = composer.current && sessionId && takeUnansweredTexts(sessionId);
    // Taking the texts also removes them from storage, so they must be added right here. The
    // result is an empty string if nothing was written, and then the composer is left alone.
    if (text) composer.current?.addLines(text);
  });
  // Covers questions that ended out of sight, for example while another session was selected or
  // before the program was started again.
  useEffect(() => {
    if (waitsForNothing) takeTexts();
  }, [waitsForNothing, takeTexts]);
  // When a question ends while it is shown, the user may be writing the answer, and goes on in the composer.
  const isAsked = question !== null;
  // The value from the last run of the effect below, so that it can tell a question that has just
  // ended from one that never was. A ref, because changing it must not cause a render.
  const wasAsked = useRef(false);
  // With a question on show, `wasAsked` becomes true; when the question goes, the next run finds
  // true and no question, and takes the texts. This works while the session is still busy, which
  // the effect above waits out. A layout effect moves them before the browser paints, so the text
  // doesn't vanish for a moment. After an answer there is nothing to take, because the form clears
  // its storage before sending.
  useLayoutEffect(() => {
    if (wasAsked.current && !isAsked && !closed) takeTexts();
    wasAsked.current = isAsked;
  }, [isAsked, closed, takeTexts]);
  // Tells the request dock whether there is a draft. It starts as true and is corrected by the
  // composer's own report.
  const [composerEmpty, setComposerEmpty] = useState(true);

  // While opening, the header, the queue and the requests are held back. The composer stays
  // mounted throughout, so what is typed meanwhile is kept. For a read-only child there is none,
  // and the dock holds only requests.
  return (
    <>
      {!opening && (
        <SessionHeader
          {...headerProps}
          sessionPanelId={panel.id}
          sessionPanelOpen={panel.open}
          onToggleSessionPanel={panel.toggle}
          filesPanelOpen={sidePanel.open}
          onToggleFiles={sidePanel.toggle}
        />
      )}
      <SessionSidePanel
        id={panel.id}
        open={panel.open && visible}
        todos={runtime.todos}
        contextFiles={setup.recentFiles}
        onClose={panel.close}
        onOpenFile={sidePanel.onOpenFile}
      />
      <MessageSearchBar {...search.barProps} />

      <Spacer grows={empty} />
      {opening ? (
        <CenteredSpinner />
      ) : empty ? (
        <div className="pb-9">
          <WelcomeScreen preset={selection.preset} />
        </div>
      ) : (
        <MessageSearchContext value={search.context}>
          <MessageList
            messages={messages}
            skills={setup.skills}
            busy={running && status.type !== 'retry'}
            status={status}
            streamingMessageId={runtime.streamingMessageId}
            runTiming={runtime.runTiming}
            question={question}
            startedHere={runtime.startedHere}
            onFileClick={sidePanel.onFileClick}
            onResend={closed || selection.readOnlyChild ? undefined : prefillComposer}
            onDelete={deleteAllowed ? runtime.deleteMessage : undefined}
            mayDelete={mayDelete}
            onForkMessage={fork.onForkMessage}
          />
        </MessageSearchContext>
      )}
      <div className="mx-auto flex w-full max-w-252 shrink-0 flex-col gap-2 px-6 pb-4">
        {!opening && <PromptQueueList {...sending.queueListProps} />}
        <RequestDock
          permission={opening ? null : permission}
          question={opening ? null : question}
          replies={runtime}
          // An unfinished answer goes back into a composer, which a part of a task doesn't have.
          sessionId={selection.readOnlyChild ? selection.parentId : selection.sessionId}
          visible={visible}
          hasDraft={!composerEmpty}
          onStop={sending.stop}
          onFocusComposer={() => composer.current?.focus()}
        >
          {!selection.readOnlyChild && (
            <Composer
              ref={composer}
              {...setup.composerProps}
              {...noticeProps}
              {...sending.modelNotice}
              onSend={sending.submit}
              onEmptyChange={setComposerEmpty}
              onAbort={sending.stop}
              onQueue={sending.enqueue}
              busy={running}
              disabled={closed}
              disabledMessage={
                sending.barrier === 'past-execution'
                  ? t('session.pastExecution')
                  : '该数字员工任务已经结束；继续修改请创建后续任务'
              }
              showWelcomeIcon={empty}
              showWorkspaceSelector={false}
            />
          )}
        </RequestDock>
      </div>
      <Spacer grows={empty} />

      <ConfirmDialog {...fork.dialogProps} />
      <ConfirmDialog {...restartDialog} />
    </>
  );
}

/** Two of these centre the welcome and the composer of an empty session. */
function Spacer({ grows }: { grows: boolean }) {
  // Both spacers get the same `grows`, so they share the free height equally. When the first
  // message comes, both shrink to nothing and the composer glides down, unless the user prefers
  // reduced motion.
  return (
    <div className={cn('ease-out motion-safe:transition-[flex-grow] motion-safe:duration-300', grows && 'grow')} />
  );
}

/**
 * Outside the component for a constant identity, since it goes to the memoised message list. The
 * text travels as a window event and not through the composer's ref.
 */
function prefillComposer(text: string): void {
  dispatchWindowEvent('composer:prefill', text);
}

/**
 * The id links the header's toggle with the panel it opens. The callbacks keep their identity,
 * which the memoised header needs; `toggle` works from the previous value and so has no dependency
 * on `open`.
 */
function useSessionPanel() {
  const [open, setOpen] = useState(false);
  return {
    id: useId(),
    open,
    close: useCallback(() => setOpen(false), []),
    toggle: useCallback(() => setOpen((wasOpen) => !wasOpen), []),
  };
}

/** The notice above the composer: the compaction hint, else the error of a failed reload or delivery. */
function useNotice(runtime: SessionRuntimeResult) {
  const { compactedHint, error, clearError, clearCompactedHint } = runtime;
  const { t } = useTranslation();
  // With no delivery problem both stay empty, and the notice depends on the hint and the error
  // alone.
  const { text: problem, reason = '' } = deliveryProblem(runtime) ?? {};
  // Clears both at once, whichever of them is showing. A delivery problem that they were hiding
  // then comes into view.
  const dismiss = useStableCallback(() => {
    clearError();
    clearCompactedHint();
  });
  // The hint wins over an error, and an error over a delivery problem. Without hint or error there
  // is no dismiss handler, since dismissing would clear nothing.
  return {
    notice: useMemo(() => {
      if (compactedHint) return { type: 'info' as const, text: compactedHint };
      const text = error || (problem && t(problem, { reason }));
      return text ? { type: 'error' as const, text } : undefined;
    }, [compactedHint, error, problem, reason, t]),
    // A failed delivery is shown until the next run.
    onDismissNotice: compactedHint || error ? dismiss : undefined,
  };
}
