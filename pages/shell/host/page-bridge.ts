import type { ActionResult } from '@velmor/shared/action-message';
import type { ActionsOf, ReplyOf } from '@velmor/shared/actions/action';
import type { HostActions, PageMessages } from '@velmor/shared/actions/host-actions';
import type { HostBridge, RawChannels } from '@velmor/shared/actions/page-bridge';
import { fieldsOf } from '@velmor/shared/is-record';
import { failureText } from '../base/failure-text.ts';
import { showHudToast } from '../base/hud-toast.ts';
import { i18n } from '../base/translation.ts';
import { untypedHub } from './event-hub.ts';

declare global {
  /** Both are missing in a page that runs outside of the desktop shell. */
  var hostBridge: HostBridge | undefined;
  var rawChannels: RawChannels | undefined;
}

type Requests = ActionsOf<HostActions, 'request'>;
type Sends = ActionsOf<HostActions, 'send'>;
/** The answers to a streamed action are messages with the same name. */
type Streams = Sends & keyof PageMessages;

/** An action without parameters may be asked with none or with an empty object. */
type Params<Name extends keyof HostActions> = undefined extends HostActions[Name]['params']
  ? [params?: NonNullable<HostActions[Name]['params']> | Record<string, never>]
  : [params: HostActions[Name]['params']];

export interface CallOptions {
  /** A failure shows no toast: the caller says itself what went wrong. */
  silent?: boolean;
}

export const SILENT: CallOptions = { silent: true };

/**
 * Calls an action of the host. A refusal is not thrown: its message is shown as a toast, and the answer is returned with
 * its code.
 */
export async function callHost<Name extends Requests>(
  action: Name,
  ...rest: [...Params<Name>, options?: CallOptions]
): Promise<ReplyOf<HostActions[Name]> | ActionResult<null>> {
  const [params = {}, options = {}] = rest as unknown[] as [unknown?, CallOptions?];
  const [answer] = (await window.hostBridge?.requestToHost({ action, params })) ?? [];
  // Parameters and data often contain keys, codes and tokens, so neither is logged.
  console.debug('[bridge-ipc]', action, fieldsOf(answer).code);
  if (!answer) return { code: -1, data: null, msg: i18n.t('common.actionNotRegistered', { action }) };
  const { code, noError, msg, reason } = fieldsOf(answer) as Partial<ActionResult>;
  const failure = code !== 0 && typeof msg === 'string' ? { msg: failureText(msg, reason) } : null;
  if (failure && !noError && !options.silent) showHudToast(failure.msg);
  // The host's handler is held to the same declaration.
  return (failure ? { ...fieldsOf(answer), ...failure } : answer) as ReplyOf<HostActions[Name]>;
}

/** Sends an action to the host without waiting for an answer. */
export function sendToHost<Name extends Sends>(action: Name, ...[params = {}]: Params<Name>): void {
  window.hostBridge?.sendToHost({ action, params });
}

let lastStreamId = 0;

/** Starts an action with a streamed answer, and yields its pieces as they arrive. Each contains its stream's id. */
export async function* streamFromHost(action: Streams, params: object): AsyncGenerator<Record<string, unknown>> {
  // Two streams of one action may start in the same millisecond.
  lastStreamId = Math.max(Date.now(), lastStreamId + 1);
  const id = lastStreamId;
  const waiting: Record<string, unknown>[] = [];
  let finished = false;
  let wake = () => {};

  const take = (message: unknown) => {
    const { timestamp, isFinish, ...chunk } = fieldsOf(message);
    if (timestamp !== id) return;
    waiting.push(chunk);
    if (isFinish === true || chunk.finish === true) {
      finished = true;
      untypedHub.off(action, take);
    }
    wake();
  };

  untypedHub.on(action, take);
  try {
    window.hostBridge?.sendToHost({ action, params: { ...params, timestamp: id } });
    while (true) {
      const chunk = waiting.shift();
      if (chunk) yield chunk;
      else if (finished) return;
      else await new Promise<void>((resolve) => (wake = resolve));
    }
  } finally {
    untypedHub.off(action, take);
  }
}
