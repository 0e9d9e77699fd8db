import type { PendingPermission, PendingQuestion } from '@velmor/shared/actions/activity';
import type { PermissionResponse } from '@velmor/shared/agent-server/permission';
import { isRecord } from '@velmor/shared/is-record';
import { textList } from '../../../../shell/base/text-values.ts';
import { postToHost } from '../../../../shell/host/local-post.ts';
import { rendererLogger as log } from '../../../../shell/host/page-logger.ts';
import { workspaceFolder } from '../../../../work-area/model/workspace.ts';
import { type EventProperties, firstText, type SessionEvent, sessionIdOf } from '../events/session-event.ts';
import { type RequestsBySession, type RuntimeInputs, workspaceOf } from '../runtime-inputs.ts';

const PENDING_QUESTIONS_KEY = 'velmor:pendingQuestions';

/**
 * Keeps the context's maps of waiting permissions and questions current, and sends the user's answers. An answer that
 * the server refuses rejects, and its request stays, so that the user can answer again.
 */
export class PendingRequestHandler {
  /** Grows with every question event and answer, so that an older list of the server's questions is known as old. */
  questionRevision = 0;

  constructor(private readonly inputs: () => RuntimeInputs) {}

  onPermissionAsked(props: EventProperties): void {
    const { selectedSessionId: currentSessionId, setPermissionBySessionId } = this.inputs();
    const id = requestIdOf(props);
    const sessionID = sessionIdOf(props);
    const fields = { id, eventSessionId: sessionID, currentSessionId, hasTool: Boolean(props.tool) };
    log.info('[useSessionRuntime] permission.asked event received', fields);
    log.info('[useSessionRuntime] permission.asked raw props', { props });
    if (!id || !sessionID) return;
    const [tool, title, description] = [props.tool, props.title, props.description].map((each) => firstText(each));
    const req: PendingPermission = { id, sessionID, tool, title, description, metadata: props };
    log.info('[useSessionRuntime] permission.asked parsed request', { req });
    // One request is shown at a time. The host sends the next when this one is answered.
    setPermissionBySessionId((requests) => (requests[sessionID] ? requests : { ...requests, [sessionID]: req }));
  }

  onPermissionReplied(properties: EventProperties): void {
    this.inputs().setPermissionBySessionId((requests) => without(requests, requestIdOf(properties)));
  }

  onQuestionAsked(properties: EventProperties): void {
    this.questionRevision += 1;
    const id = requestIdOf(properties);
    const sessionID = sessionIdOf(properties);
    if (!id || !sessionID) {
      const fields = { hasId: Boolean(id), hasEventSessionId: Boolean(sessionID) };
      log.warn('[useSessionRuntime] question event missing id or sessionID', fields);
      return;
    }
    const questions = Array.isArray(properties.questions) ? properties.questions : [];
    const tool = isRecord(properties.tool) ? properties.tool : undefined;
    this.changeQuestions((requests) => ({ ...requests, [sessionID]: { id, sessionID, questions, tool } }));
  }

  onQuestionClosed({ type, properties }: SessionEvent): void {
    if (type === 'question.rejected') {
      log.info('[useSessionRuntime] SSE for workspace:', type, this.inputs().selectedWsId);
    }
    this.closeQuestion(requestIdOf(properties));
  }

  async replyPermission(
    requestId: string,
    response: PermissionResponse,
    metadata: EventProperties = {},
  ): Promise<void> {
    const inputs = this.inputs();
    const { client, selectedWsId, selectedSessionId: displaySessionId } = inputs;
    // A sub-agent's request is shown under its root session, and answered in its own.
    const targetSessionId = firstText(metadata.sessionID, displaySessionId);
    if (!client || !selectedWsId || !targetSessionId) return;
    log.info('[useSessionRuntime] permission reply start', { displaySessionId, targetSessionId, requestId, response });
    await client.permissionReply(selectedWsId, targetSessionId, requestId, { response });
    if (response === 'always') await addAlwaysAllowRule(workspaceFolder(workspaceOf(inputs, selectedWsId)), metadata);
    inputs.setPermissionBySessionId((requests) => without(requests, requestId));
  }

  async replyQuestion(questionId: string, answers: string[][], sessionId: string): Promise<void> {
    const { client, selectedWsId } = this.inputs();
    if (!client || !selectedWsId || !sessionId) return;
    await client.questionReply(selectedWsId, sessionId, questionId, { answers });
    this.closeQuestion(questionId);
  }

  async rejectQuestion(questionId: string, sessionId: string): Promise<void> {
    const { client, selectedWsId } = this.inputs();
    if (!client || !selectedWsId || !sessionId) return;
    await client.questionReject(selectedWsId, sessionId, questionId);
    this.closeQuestion(questionId);
  }

  private closeQuestion(questionId: string | undefined): void {
    this.questionRevision += 1;
    this.changeQuestions((requests) => without(requests, questionId));
  }

  private changeQuestions(change: (requests: Questions) => Questions): void {
    this.inputs().setQuestionBySessionId((requests) => {
      const changed = change(requests);
      persistPendingQuestions(changed);
      return changed;
    });
  }
}

type Questions = RequestsBySession<PendingQuestion>;

function requestIdOf({ requestID, id }: EventProperties): string | undefined {
  return firstText(requestID, id);
}

/** Removes a request, whatever session it is stored under. Returns the same map if there is no request with this id. */
function without<Request extends { id: string }>(requests: RequestsBySession<Request>, id: string | undefined) {
  const entries = Object.entries(requests);
  const rest = entries.filter(([, request]) => !request || request.id !== id);
  return rest.length === entries.length ? requests : Object.fromEntries(rest);
}

/** After this, the host automatically answers equal requests of this folder. */
async function addAlwaysAllowRule(directory: string, metadata: EventProperties): Promise<void> {
  const permission = firstText(metadata.permission)?.trim();
  if (!permission || !directory) return;
  const patterns = textList(metadata.patterns);
  try {
    await postToHost('app://activity/always-allow-rules', { directory, permission, patterns });
  } catch (error) {
    log.warn('[useSessionRuntime] addAlwaysAllowRule failed:', error);
  }
}

function persistPendingQuestions(requests: Questions): void {
  try {
    const waiting = Object.entries(requests).filter(([, question]) => question);
    localStorage.setItem(PENDING_QUESTIONS_KEY, JSON.stringify(Object.fromEntries(waiting)));
  } catch {
    // Storage may be full or unavailable, and the host keeps the questions too.
  }
}
