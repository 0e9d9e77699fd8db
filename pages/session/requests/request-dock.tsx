import type { PendingPermission, PendingQuestion } from '@velmor/shared/actions/activity';
import type { PermissionResponse } from '@velmor/shared/agent-server/permission';
import { type ReactNode, useEffect, useEffectEvent, useRef } from 'react';
import { useStableCallback } from '../../shell/base/stable-callback.ts';
import type { RuntimeOperations } from '../model/runtime/runtime-state.ts';
import { KEY_NOTICE_MS, startKeyNotice } from './notice-time.ts';
import { PermissionModal } from './permission-prompt.tsx';
import { FloatingQuestionBar } from './question-bar.tsx';

interface RequestDockProps {
  permission: PendingPermission | null;
  question: PendingQuestion | null;
  replies: Pick<RuntimeOperations, 'replyPermission' | 'replyQuestion' | 'rejectQuestion'>;
  sessionId?: string | null;
  /** The conversation is on screen. */
  visible: boolean;
  /** The composer contains something. A request may come before its prompt has left the composer. */
  hasDraft?: boolean;
  /** Stops the run that waits for the permission. The composer with its own stop button is covered then. */
  onStop?(): void;
  /** Called when the last request has gone and has left the focus nowhere. */
  onFocusComposer(): void;
  /** The composer. */
  children: ReactNode;
}

/**
 * The composer and the agent's requests. They cover it while it is empty, in a grid cell that is as high as the tallest of
 * them. The composer stays mounted, so that the user can type, but the Tab key skips its buttons.
 *
 * While a request is on screen, a key belongs to:
 * - the field in which the user is writing. No request takes the focus from it.
 * - nothing, if it is Enter or Escape and the request, or its next sub-question, has just come up (`notice-time.ts`).
 * - the request otherwise. It takes the focus from an empty field once the user has had time to notice it.
 */
export function RequestDock(props: RequestDockProps) {
  const { permission, question, replies, sessionId, visible, hasDraft, onStop, onFocusComposer, children } = props;
  const dock = useRef<HTMLDivElement>(null);
  const requestId = permission?.id ?? question?.id;
  const hadRequest = useRef(false);

  const replyPermission = useStableCallback(async (response: PermissionResponse) => {
    if (permission) await replies.replyPermission(permission.id, response, permission.metadata);
  });

  const moveFocus = useEffectEvent(() => {
    const focused = document.activeElement;
    if (!dock.current) return;
    if (focused !== document.body && (!dock.current.contains(focused) || isWrittenIn(focused))) return;
    const card = dock.current.querySelector<HTMLElement>(
      `[data-request-card="${permission ? 'permission' : 'question'}"]`,
    );
    // The card itself takes the focus, not a button: a key that was meant for the composer allows nothing.
    if (card) card.focus({ preventScroll: true });
    else onFocusComposer();
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: a draft that has gone no longer keeps the focus from the request.
  useEffect(() => {
    if (!visible || !(requestId || hadRequest.current)) return;
    hadRequest.current = Boolean(requestId);
    startKeyNotice();
    const inTextField = () => textIn(document.activeElement) !== null;
    if (!requestId || !inTextField()) return moveFocus();
    const timer = setTimeout(() => inTextField() && moveFocus(), KEY_NOTICE_MS);
    return () => clearTimeout(timer);
  }, [requestId, visible, hasDraft]);
  // Not before the composer of a session that opens has its text and the focus, which only a visible field can take.
  useEffect(() => dock.current?.setAttribute('data-covers', ''), []);

  return (
    // A request is shown above the floating browser.
    <div ref={dock} data-request-dock className="group/dock grid has-data-request-card:z-30">
      <div className="col-start-1 row-start-2 min-w-0 self-end group-data-covers/dock:group-has-data-request-card/dock:not-has-data-draft:not-focus-within:invisible group-has-data-request-card/dock:[&_button:not([role=option])]:invisible group-has-data-request-card/dock:[&_[data-toolbar]]:invisible">
        {children}
      </div>
      {question && (
        <FloatingQuestionBar
          question={question}
          active={visible && !permission}
          sessionId={sessionId}
          onReply={(answers) => replies.replyQuestion(question.id, answers, question.sessionID)}
          onClose={() => replies.rejectQuestion(question.id, question.sessionID)}
        />
      )}
      <PermissionModal
        open={permission !== null}
        title={permission?.title}
        description={permission?.description}
        metadata={permission?.metadata}
        onReply={replyPermission}
        onStop={onStop}
      />
    </div>
  );
}

/** Whether the user has begun a text there. The composer may contain a picture instead. */
function isWrittenIn(field: Element | null): boolean {
  const text = textIn(field);
  return text !== null && (text.trim() !== '' || field?.closest('[data-draft]') !== null);
}

/** What is written in the composer or in the field for an answer. Null for any other element. */
function textIn(element: Element | null): string | null {
  if (element instanceof HTMLTextAreaElement) return element.value;
  return element instanceof HTMLElement && element.isContentEditable ? element.textContent : null;
}
