/*
 * Renders the lower edge of an open task and connects it to the task store. The status decides
 * between a box that can only stop the task and one that sends a follow-up, and `RequestDock`
 * receives either as its child together with any request of this task. Answers from the dock go
 * through `REPLIES` to the store, which knows the waiting request itself.
 */
import type { WorkTask } from '@velmor/shared/actions/work-task';
import { ArrowUp, CircleX, Square } from 'lucide-react';
import { type RefObject, useRef, useState } from 'react';
import { RequestDock } from '../../../session/requests/request-dock.tsx';
import { cn } from '../../../shell/base/class-names.ts';
import { isComposing } from '../../../shell/base/composition.ts';
import { useTranslation } from '../../../shell/base/translation.ts';
import { isAtWork } from '../../model/task-rules.ts';
import { workTaskStore } from '../../model/task-store.ts';
import { useFieldFocus } from '../field-focus.ts';
import { ROUND_BUTTON } from '../round-button.ts';
import { useWorkTaskStore } from '../use-work-task-store.ts';

const BOX =
  'flex h-13 items-center gap-2 rounded-16 border border-line-2 bg-surface pr-2.5 pl-4 shadow-composer dark:bg-surface-2';

/** The area below the messages. It shows the request that the task waits for, the stop button, or the input field. */
export function TaskFooter({ task: { id, status }, error }: { task: WorkTask; error: string | null }) {
  // The store has one slot for each kind of request, whichever task it came from. A request of
  // another task must not be answered here, so it counts as null.
  const { permission, question } = useWorkTaskStore(({ pendingPermission, pendingQuestion }) => ({
    permission: pendingPermission?.taskId === id ? pendingPermission : null,
    question: pendingQuestion?.taskId === id ? pendingQuestion : null,
  }));
  // Both boxes attach their input to this ref. Only one of them is rendered at a time, so the dock
  // can focus whichever is there.
  const field = useRef<HTMLInputElement>(null);

  return (
    <div className="mx-auto flex w-full max-w-252 shrink-0 flex-col gap-2 px-6 pb-4">
      {error && (
        <p role="alert" className="flex gap-2 rounded-8 bg-bad-soft px-3 py-2 text-row wrap-anywhere">
          <CircleX size={14} className="mt-0.75 shrink-0 text-bad" />
          {error}
        </p>
      )}
      <RequestDock
        permission={permission}
        question={question}
        replies={REPLIES}
        visible
        onStop={() => void workTaskStore.getState().cancelTask()}
        onFocusComposer={() => field.current?.focus()}
      >
        {isAtWork(status) ? <RunningBox field={field} /> : <FollowUpBox field={field} />}
      </RequestDock>
    </div>
  );
}

/** Rejects, so that the card stays and the user can answer again. The host's message is already shown as a toast. */
const refused = (taken: boolean) => {
  // The store resolves to false instead of rejecting, so the failure has to be turned into a
  // rejection here.
  if (!taken) throw new Error('The host did not take the answer');
};

/**
 * Reads the store at the time of the call, so it can live outside the component and stay the same
 * object on each render. The ids are ignored, because the store answers the request that it holds
 * as pending.
 */
const REPLIES = {
  // The three choices become two flags, granted and remember: once gives true and false, always
  // gives true and true, reject gives false and false.
  replyPermission: async (_id: string, response: 'once' | 'always' | 'reject') =>
    refused(await workTaskStore.getState().respondToPermission(response !== 'reject', response === 'always')),
  replyQuestion: async (_id: string, answers: string[][]) =>
    refused(await workTaskStore.getState().respondToQuestion({ answers })),
  rejectQuestion: async () => refused(await workTaskStore.getState().respondToQuestion({ rejected: true })),
};

interface BoxProps {
  field: RefObject<HTMLInputElement | null>;
}

/**
 * The text is a read-only input and not a paragraph, so that `field` has something to focus. The
 * Tab key skips it and goes to the stop button.
 */
function RunningBox({ field }: BoxProps) {
  const { t } = useTranslation();
  const cancelTask = useWorkTaskStore((store) => store.cancelTask);
  return (
    <div className={BOX}>
      <input
        ref={field}
        readOnly
        tabIndex={-1}
        value={t('work.agentWorking')}
        aria-label={t('work.agentWorking')}
        className="min-w-0 flex-1 text-ink-3 outline-none"
      />
      <button
        type="button"
        title={t('work.stopTask')}
        aria-label={t('work.stopTask')}
        className={ROUND_BUTTON}
        onClick={() => void cancelTask()}
      >
        <Square size={12} className="fill-current" />
      </button>
    </div>
  );
}

function FollowUpBox({ field }: BoxProps) {
  const { t } = useTranslation();
  const { isLoading, sendFollowUp } = useWorkTaskStore((store) => ({
    isLoading: store.isLoading,
    sendFollowUp: store.sendFollowUp,
  }));
  const [text, setText] = useState('');
  // Blanks alone do not count as a message, and a running request blocks a second one.
  const canSend = text.trim() !== '' && !isLoading;
  // A browser does not let a disabled input keep the focus, so the hook is told when the field can
  // be used again.
  useFieldFocus(field, !isLoading);

  async function send() {
    // Enter gets here without the button, so its `disabled` state is not enough.
    if (!canSend) return;
    // `sendFollowUp` does not reject, so its success shows only in `error`. That is read from the
    // store afterwards, since the values of this render are from before the request.
    await sendFollowUp(text.trim());
    // Keep a text that could not be sent.
    if (workTaskStore.getState().error === null) setText('');
  }

  return (
    <div className={cn(BOX, 'transition focus-within:border-accent focus-within:ring-3 focus-within:ring-accent-ring')}>
      <input
        ref={field}
        value={text}
        disabled={isLoading}
        placeholder={t('work.continueChat')}
        aria-label={t('work.continueChat')}
        className="min-w-0 flex-1 outline-none"
        onChange={({ target }) => setText(target.value)}
        onKeyDown={(event) => {
          // During text composition, Enter confirms the composed characters and must not send the
          // half-finished message.
          if (event.key === 'Enter' && !isComposing(event)) void send();
        }}
      />
      <button
        type="button"
        title={t('work.sendEnter')}
        aria-label={t('chat.send')}
        disabled={!canSend}
        className={ROUND_BUTTON}
        onClick={() => void send()}
      >
        <ArrowUp size={18} />
      </button>
    </div>
  );
}
