import type { ActionMessage, ActionResult } from '@velmor/shared/action-message';
import type { ActionsOf, ReplyOf } from '@velmor/shared/actions/action';
import type { HostActions } from '@velmor/shared/actions/host-actions';
import type { HostBridge, RawChannels } from '@velmor/shared/actions/page-bridge';
import { type EventHub, eventHub } from './event-hub.ts';
import { showHudToast } from './hud-toast.ts';
import { i18n } from './translation.ts';

declare global {
  /** Both are missing in a page that runs outside of the desktop shell. */
  var hostBridge: HostBridge | undefined;
  var rawChannels: RawChannels | undefined;
}

type Requests = ActionsOf<HostActions, 'request'>;
type Sends = ActionsOf<HostActions, 'send'>;

/** An action without parameters may be asked with none or with an empty object. */
type Params<Name extends keyof HostActions> = undefined extends HostActions[Name]['params']
  ? [params?: NonNullable<HostActions[Name]['params']> | Record<string, never>]
  : [params: HostActions[Name]['params']];

interface CallOptions {
  /** A failure shows no toast: the caller says itself what went wrong. */
  silent?: boolean;
}

/**
 * Asks the host to do something. A refusal is shown to the user in its own words and comes back as an answer with its
 * code, never as an exception.
 */
export async function callHost<Name extends Requests>(
  action: Name,
  ...rest: [...Params<Name>, options?: CallOptions]
): Promise<ReplyOf<HostActions[Name]> | ActionResult<null>> {
  const [params = {}, options = {}] = rest as unknown[] as [unknown?, CallOptions?];
  const [answer] = (await hostBridge?.requestToHost({ action, params })) ?? [];
  // Parameters and data often carry keys, codes and tokens, so the console gets neither.
  console.debug('[bridge-ipc]', action, (answer as Partial<ActionResult> | null | undefined)?.code);
  if (answer === undefined || answer === null || answer === '') {
    return { code: -1, data: null, msg: i18n.t('common.actionNotRegistered', { action }) };
  }
  const { code, noError, msg } = answer as Partial<ActionResult>;
  if (code !== undefined && code !== 0 && !noError && !options.silent && msg) showHudToast(msg);
  return answer as ReplyOf<HostActions[Name]>;
}

/** Tells the host something and waits for nothing. */
export function sendToHost<Name extends Sends>(action: Name, ...[params = {}]: Params<Name>): void {
  hostBridge?.sendToHost({ action, params });
}

let lastStreamId = 0;

/**
 * Starts an action that answers in pieces, and hands them out as they come. The host sends each piece as a message of
 * the action's own name, marked with the id of its stream.
 */
export async function* streamFromHost(action: string, params: object): AsyncGenerator<Record<string, unknown>> {
  // Two streams of one action may start in the same millisecond.
  lastStreamId = Math.max(Date.now(), lastStreamId + 1);
  const id = lastStreamId;
  const hub = eventHub as unknown as EventHub<Record<string, StreamChunk>>;
  const waiting: Record<string, unknown>[] = [];
  let finished = false;
  let wake = () => {};

  const take = ({ timestamp, isFinish, ...chunk }: StreamChunk) => {
    if (timestamp !== id) return;
    waiting.push(chunk);
    if (isFinish === true || chunk.finish === true) {
      finished = true;
      hub.off(action, take);
    }
    wake();
  };

  hub.on(action, take);
  try {
    hostBridge?.sendToHost({ action, params: { ...params, timestamp: id } } satisfies ActionMessage);
    while (true) {
      const chunk = waiting.shift();
      if (chunk) yield chunk;
      else if (finished) return;
      else await new Promise<void>((resolve) => (wake = resolve));
    }
  } finally {
    hub.off(action, take);
  }
}

interface StreamChunk {
  timestamp: number;
  isFinish?: boolean;
  finish?: boolean;
  [field: string]: unknown;
}
