/*
 * Lets the user accept a delivery, and list, revise, approve or reject the learnings drawn from
 * deliveries. Every action resolves the workspace first and passes its id on, so that a learning
 * or item is sought within that workspace. Revisions and reviews change the learning and append an
 * event to the work item it came from, both in one transaction.
 */
import type { CapabilityLearning } from '@velmor/shared/digital-employee/capability-learning';
import { trimmedText } from '../../core/base/json-texts.ts';
import type { ActionDispatcher } from '../../core/channel/action-dispatcher.ts';
import { Refusal } from '../../core/channel/action-results.ts';
import type { CapabilityLearnings } from '../learnings/capability-learnings.ts';
import { currentStateOf, type WorkItemStore } from '../store/work-item-store.ts';
import type { ActionGuards } from './action-guards.ts';
import { answer, requireTexts } from './answer.ts';

interface Needs {
  guards: ActionGuards;
  getWorkItemStore: () => WorkItemStore;
  learnings: Pick<CapabilityLearnings, 'acceptDelivery'>;
}

/** The user's judgement of deliveries and of what was learned from them. */
export function registerLearningActions(
  actions: ActionDispatcher,
  { guards, getWorkItemStore, learnings }: Needs,
): void {
  function recordByUser(learning: CapabilityLearning, eventType: string, payload: Record<string, unknown>): void {
    const store = getWorkItemStore();
    const item = store.findById(learning.sourceWorkItemId);
    // The source item may be gone. Then there is no history to extend, and the change to the
    // learning stands without an event.
    if (!item) return;
    store.appendEvent({ ...currentStateOf(item), eventType, actorType: 'user', payload });
  }

  actions.on('digitalEmployee:acceptDelivery', ({ workspaceId, id }) =>
    answer(400, () => {
      const workspace = guards.requireWorkspace(workspaceId);
      const item = getWorkItemStore().findById(trimmedText(id));
      // This also covers an unknown id, since `undefined` differs from every workspace id. Both
      // cases get the same message.
      if (item?.workspaceId !== workspace.id) throw new Error('当前工作区没有该任务');
      return { item: learnings.acceptDelivery(item.id) };
    }),
  );

  actions.on('digitalEmployee:reviseCapabilityLearning', ({ workspaceId, id, content }) =>
    answer(400, () => {
      const workspace = guards.requireWorkspace(workspaceId);
      const store = getWorkItemStore();
      // Should the event fail to be written, the error leaves the transaction and the revision is
      // not kept either.
      const item = store.transaction(() => {
        const revised = store.learnings.reviseCapabilityLearning(trimmedText(id), workspace.id, trimmedText(content));
        recordByUser(revised, 'capability.learning_revised', { learningId: revised.id, version: revised.version });
        return revised;
      });
      return { item };
    }),
  );

  actions.on('digitalEmployee:listCapabilityLearnings', ({ workspaceId }) =>
    answer(500, () => {
      requireTexts('workspaceId 不能为空', workspaceId);
      const { id } = guards.requireWorkspace(workspaceId);
      return { items: getWorkItemStore().learnings.listCapabilityLearnings(id) };
    }),
  );

  actions.on('digitalEmployee:reviewCapabilityLearning', (params) =>
    answer(400, () => {
      const { workspaceId } = params;
      // The first text is only tested for being present; `requireWorkspace` below trims the id
      // again.
      const [, id, decision] = requireTexts(
        'workspaceId/id/decision 不能为空',
        workspaceId,
        params.id,
        params.decision,
      );
      if (decision !== 'approved' && decision !== 'rejected') {
        throw new Refusal('decision 必须是 approved 或 rejected');
      }
      const workspace = guards.requireWorkspace(workspaceId);
      const store = getWorkItemStore();
      const known = store.learnings.listCapabilityLearnings(workspace.id).find((learning) => learning.id === id);
      // A candidate is turned away like an unknown id: the message sends the user to the
      // acceptance of the source task's delivery.
      if (!known || known.status === 'candidate') throw new Error('待验证经验请通过来源任务的交付验收启用');
      // Repeating a decision changes nothing and adds no second event. An approved learning can
      // still be rejected, and the reverse, because only an equal status ends here.
      if (known.status === decision) return { item: known };
      const item = store.transaction(() => {
        const reviewed = store.learnings.reviewCapabilityLearning(id, workspace.id, decision);
        const { kind, title } = reviewed;
        // The decision is part of the event's name, for example `capability.learning_approved`.
        recordByUser(reviewed, `capability.learning_${decision}`, { learningId: id, kind, title });
        return reviewed;
      });
      return { item };
    }),
  );
}
