/*
 * Gives tests a typed function that emits a request action on the host's dispatcher and returns
 * the first reply.
 */
import type { ActionsOf, ParamsOf, ReplyOf } from '@velmor/shared/actions/action';
import type { HostActions } from '@velmor/shared/actions/host-actions';
import type { ActionDispatcher } from '../channel/action-dispatcher.ts';

/** Calls actions as a page does. */
export function actionCaller(actions: ActionDispatcher) {
  return async <Name extends ActionsOf<HostActions, 'request'>>(
    action: Name,
    ...params: ParamsOf<HostActions[Name]>
  ): Promise<ReplyOf<HostActions[Name]>> => {
    const [reply] = await actions.emitWithReturn(action, ...params);
    // An empty list of replies ends here too, so a misspelt or unregistered action fails by name.
    if (reply === undefined) throw new Error(`Nobody serves ${action}`);
    return reply;
  };
}
