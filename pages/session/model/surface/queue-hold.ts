import { STATUSES_WITHOUT_PROMPTS } from '@velmor/shared/digital-employee/work-item';
import type { PromptQueueItem, Refusal } from '../prompt/prompt-queue.ts';
import { isCard } from '../runtime/messages/part-rules.ts';
import type { RuntimeState, SessionWorkItem } from '../runtime/runtime-state.ts';

/** Why a digital employee's session takes no prompt now. */
export type PromptBarrier =
  /** The session belongs to an earlier execution of the task. */
  | 'past-execution'
  | 'ended'
  /** The merge request takes no more commits. Somebody may open it again. */
  | 'request-ended'
  /** The work is being delivered, which ends by itself. */
  | 'delivery';

const IN_DELIVERY: readonly string[] = ['SETTLING', 'MR_PENDING', 'VERIFYING'];
const ENDED_REQUEST: readonly string[] = ['merged', 'closed'];
/** With an error, the work has not been delivered. A merge request that could not be opened is tried again. */
const UNDELIVERED: readonly string[] = ['BLOCKED', 'MR_PENDING'];

export function promptBarrier(item: SessionWorkItem | null, running: boolean): PromptBarrier | null {
  if (!item) return null;
  if (!item.isCurrentExecution) return 'past-execution';
  if (STATUSES_WITHOUT_PROMPTS.includes(item.status)) return 'ended';
  if (running) return null;
  // A delivery that waits with a reason may need the user's next prompt, also after an earlier request was merged.
  if (item.status === 'MR_PENDING' && item.error) return null;
  // The delivery follows the run at once, but the item is read only every few seconds.
  if (IN_DELIVERY.includes(item.status) || item.status === 'RUNNING') return 'delivery';
  return ENDED_REQUEST.includes(item.mrStatus ?? '') ? 'request-ended' : null;
}

/** Why a session's queue does not send its first prompt now. */
export type QueueHold =
  | PromptBarrier
  | Refusal
  | 'running'
  | 'sending'
  /** The last run did not complete, and the prompt may rely on it. */
  | 'failed'
  /** Nobody knows yet whether the session runs. */
  | 'loading'
  /** The user has not seen yet that another model answers. */
  | 'model'
  /** The user is asked whether to delete the queue. */
  | 'asked'
  | 'edited';

interface QueueState {
  items: readonly PromptQueueItem[];
  barrier: PromptBarrier | null;
  running: boolean;
  /** A prompt is on its way into the session. */
  sending: boolean;
  failed: boolean;
  loading: boolean;
  modelGone: boolean;
  asked: boolean;
}

/** Null when the queue is to send its first prompt. */
export function whyHeld(state: QueueState): QueueHold | null {
  const [first] = state.items;
  if (state.barrier) return state.barrier;
  if (state.running) return 'running';
  if (state.sending || state.items.some(({ sending }) => sending)) return 'sending';
  if (first?.refused) return first.refused;
  if (state.failed) return 'failed';
  if (state.loading) return 'loading';
  if (state.modelGone) return 'model';
  if (state.asked) return 'asked';
  return first?.edited === undefined ? null : 'edited';
}

/** Whether the session's last run has not completed. */
export function hasFailedRun({ session, messages }: Pick<RuntimeState, 'session' | 'messages'>): boolean {
  if (session?.outcome === 'failed' || session?.outcome === 'interrupted') return true;
  // The error card is there before the server's record of the run's end.
  const prompt = messages.findLastIndex(({ info }) => info.role === 'user');
  return messages.slice(prompt + 1).some(({ parts }) => parts.some(isCard));
}

/**
 * What holds up the task of a digital employee after a completed run. The conversation itself shows why a run failed.
 * The text depends on whether the work has arrived: the check after the merge may have failed.
 */
export function deliveryProblem(state: Pick<RuntimeState, 'session' | 'messages' | 'digitalEmployeeWorkItem'>) {
  const item = state.digitalEmployeeWorkItem;
  if (!item?.error || !item.isCurrentExecution || !UNDELIVERED.includes(item.status) || hasFailedRun(state))
    return null;
  const isMerged = item.status === 'BLOCKED' && item.mrStatus === 'merged';
  return { text: isMerged ? 'session.mergedButBlocked' : 'session.undelivered', reason: item.error } as const;
}
