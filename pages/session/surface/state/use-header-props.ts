/*
 * Gathers what the header needs from the runtime state, the shared store's workspace groups and
 * the skills. The message list changes while an answer streams, so the user's messages are
 * filtered out first and kept as one array; the memo that builds the questions depends on that
 * array and not on the full list.
 */
import { useMemo, useRef } from 'react';
import { confirmLeaveWhileRecording } from '../../../classic-chat/dictation/active-recorder.ts';
import type { WorkspaceSkill } from '../../../conversation/model/workspace-skill.ts';
import { isCronSession } from '../../../shell/agent-server/session-rules.ts';
import { useStableCallback } from '../../../shell/base/stable-callback.ts';
import { useTranslation } from '../../../shell/base/translation.ts';
import { useHalden, useHaldenStore } from '../../../shell/state/halden-context.ts';
import type { SessionMessage } from '../../model/runtime/message-model.ts';
import type { RuntimeState } from '../../model/runtime/runtime-state.ts';
import { userQuestionsOf } from '../../model/surface/user-questions.ts';

/** What the header shows of the open session. Each value keeps its identity while an answer streams. */
export function useHeaderProps(workspaceId: string, runtime: RuntimeState, skills: readonly WorkspaceSkill[]) {
  const { session, status, digitalEmployeeWorkItem } = runtime;
  const { t } = useTranslation();
  const halden = useHaldenStore();
  // Undefined while no group has this workspace. The set of ids is then undefined too, which
  // differs from the empty set of a workspace without sessions.
  const sessions = useHalden(
    ({ workspaceGroups }) => workspaceGroups.find(({ workspace }) => workspace.id === workspaceId)?.sessions,
  );
  const userMessages = useUserMessages(runtime.messages);

  return {
    session,
    status,
    workspaceId,
    digitalEmployeeWorkItem,
    isCronSession: session !== null && isCronSession(session),
    workspaceSessionIds: useMemo(() => sessions && new Set(sessions.map(({ id }) => id)), [sessions]),
    userQuestions: useMemo(
      () => userQuestionsOf(userMessages, skills, t('session.emptyMessage')),
      [userMessages, skills, t],
    ),
    onCreateSession: useStableCallback(async () => {
      // A refusal leaves the selection as it is.
      if (await confirmLeaveWhileRecording()) halden.getState().setSelectedSessionId(null);
    }),
  };
}

/** The same array for as long as it holds the same messages. The store library's comparison is too slow for thousands. */
function useUserMessages(messages: readonly SessionMessage[]): readonly SessionMessage[] {
  const found = messages.filter(({ info }) => info.role === 'user');
  const known = useRef(found);
  // Messages are compared by identity, so a replaced object counts as a change. The length check
  // is needed for removals at the end: going from a, b, c to a, b, the comparison one by one would
  // find no difference.
  if (found.length !== known.current.length || found.some((message, index) => message !== known.current[index])) {
    known.current = found;
  }
  return known.current;
}
