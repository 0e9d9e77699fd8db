import type { PendingQuestion } from '@velmor/shared/actions/activity';
import { useEffect } from 'react';
import type { AgentServerClient } from '../../shell/agent-server/agent-server-client.ts';
import { recoverPendingQuestion } from '../model/runtime/requests/question-recovery.ts';
import type { UpdateRequests } from '../model/runtime/runtime-inputs.ts';

interface RecoveryInputs {
  client: AgentServerClient | null;
  workspaceId: string;
  sessionId: string | null;
  /** A question tool in the conversation still waits for its answer. */
  waiting: boolean;
  ownQuestion: PendingQuestion | null;
  revision(): number;
  setQuestions: UpdateRequests<PendingQuestion>;
}

/** Asks the server for the session's question whenever what the page knows about it changes. */
export function usePendingQuestionRecovery(inputs: RecoveryInputs): void {
  const { client, workspaceId, sessionId, waiting, ownQuestion, revision, setQuestions } = inputs;
  const questionId = ownQuestion?.id;
  useEffect(() => {
    if (!client || !workspaceId || !sessionId) return;
    const recovery = new AbortController();
    const repeat = waiting && questionId === undefined;
    void recoverPendingQuestion({ client, workspaceId, sessionId, repeat, revision, setQuestions }, recovery.signal);
    return () => recovery.abort();
  }, [client, workspaceId, sessionId, waiting, questionId, revision, setQuestions]);
}
