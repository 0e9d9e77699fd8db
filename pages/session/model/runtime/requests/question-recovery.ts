import type { PendingQuestion } from '@velmor/shared/actions/activity';
import type { AgentServerClient } from '../../../../shell/agent-server/agent-server-client.ts';
import { rendererLogger as log } from '../../../../shell/host/page-logger.ts';
import { pause } from '../pause.ts';
import type { UpdateRequests } from '../runtime-inputs.ts';

const POLL_MS = 1500;

interface QuestionRecovery {
  client: Pick<AgentServerClient, 'questionList'>;
  workspaceId: string;
  sessionId: string;
  /** Ask again and again: a question tool waits, but its question is not known. */
  repeat: boolean;
  revision(): number;
  setQuestions: UpdateRequests<PendingQuestion>;
}

/** Reads the session's open question from the server, in case its event was missed. */
export async function recoverPendingQuestion(recovery: QuestionRecovery, signal: AbortSignal): Promise<void> {
  while (!signal.aborted) {
    try {
      await poll(recovery, signal);
    } catch (error) {
      const fields = { sessionId: recovery.sessionId, error: String(error) };
      if (!signal.aborted) log.warn('[question] pending recovery failed', fields);
    }
    if (!recovery.repeat) return;
    await pause(POLL_MS, signal);
  }
}

async function poll({ client, workspaceId, sessionId, revision, setQuestions }: QuestionRecovery, signal: AbortSignal) {
  const askedAt = revision();
  const listed = await client.questionList(workspaceId, sessionId, { signal });
  // A late list must not restore a question that was just answered.
  if (signal.aborted || revision() !== askedAt) return;
  const found = listed.find(({ id, sessionID, questions }) => sessionID === sessionId && id && questions?.length > 0);
  setQuestions((known) => (known[sessionId]?.id === found?.id ? known : { ...known, [sessionId]: found ?? null }));
}
