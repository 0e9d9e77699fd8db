import type { PermissionResponse } from '@velmor/shared/agent-server/permission';
import type { PromptBody } from '@velmor/shared/agent-server/prompt';
import type { QuestionRequest } from '@velmor/shared/agent-server/question';

/** The facts about the caller of a route. */
export interface Caller {
  /** The call carried the host token. A phone's call does not: it may not reach for files outside the workspace. */
  trusted: boolean;
}

/**
 * Runs the agent, at most one run per session. Whether a session is busy, and how its last run ended, stands in the
 * session itself. Sessions that a killed process left busy are settled by the store before the first call.
 */
export interface RunManager {
  /**
   * Starts a run and resolves once the user message is stored, before any call to a model or an MCP server. A
   * `messageID` that the session already has starts nothing. A turn that waits for its next attempt is given up.
   * @throws Refusal `session_busy`, `agent_not_found`, `no_model`, `engine_config_invalid`
   */
  prompt(sessionID: string, body: PromptBody, caller: Caller): Promise<void>;

  /**
   * Runs the last user message again after a failure. While the turn waits for its next attempt, this makes it at once.
   * @param attempt The number from "session.error". Given, only that attempt is made, and only once.
   * @throws Refusal `session_busy`
   */
  retry(sessionID: string, attempt?: number): Promise<'started' | 'nothing_to_retry'>;

  /** The attempt that a failed turn waits for. */
  nextAttempt(sessionID: string): number | undefined;

  /**
   * Ends the session's run, its sub-agents included, within 5 seconds. Resolves after its last event was sent, and at
   * once for an idle session.
   */
  abort(sessionID: string): Promise<void>;

  /** Unknown and answered requests are left alone: host and user may both answer. */
  answerPermission(sessionID: string, requestID: string, response: PermissionResponse): void;

  /** The open questions of one session, or of all sessions of the workspace. */
  openQuestions(workspaceID: string, sessionID?: string): QuestionRequest[];

  /** @throws Refusal `request_not_found` when no such question is open in that session */
  answerQuestion(sessionID: string, requestID: string, answers: string[][]): void;

  /** @throws Refusal `request_not_found` when no such question is open in that session */
  rejectQuestion(sessionID: string, requestID: string): void;

  /** Forgets the "always" answers given in a workspace. */
  forgetAnswers(workspaceID: string): void;

  /** Takes no further prompts and aborts every run. Resolves after their last events. */
  stop(): Promise<void>;
}
