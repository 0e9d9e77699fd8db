import { useMemo } from 'react';
import { useShallow } from 'zustand/react/shallow';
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
  const sessions = useHalden(
    ({ workspaceGroups }) => workspaceGroups.find(({ workspace }) => workspace.id === workspaceId)?.sessions,
  );
  const userMessages = useShallow(fromUser)(runtime.messages);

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
    onCreateSession: useStableCallback(() => halden.getState().setSelectedSessionId(null)),
  };
}

function fromUser(messages: readonly SessionMessage[]): SessionMessage[] {
  return messages.filter(({ info }) => info.role === 'user');
}
