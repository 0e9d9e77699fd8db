/*
 * Publishes permission requests and questions to the session's journal and holds the run until a
 * reply or its abort settles them. Both kinds wait in `waitForReply`, whose settle function stays
 * in a map under the request's id until an answer method finds it there. Permission requests of
 * one session also queue up in `lines`, and each looks at the stored "always" answers before it
 * asks. Those answers are kept in memory by workspace, so one given in a session also counts for
 * the others of that workspace.
 */
import {
  isAlwaysAllowed,
  type PermissionRequest,
  type PermissionResponse,
} from '@velmor/shared/agent-server/permission';
import type { QuestionRequest } from '@velmor/shared/agent-server/question';
import type { SessionJournal } from '../../events/session-journal.ts';
import { newId } from '../../identifiers.ts';
import { Refusal } from '../../refusal.ts';

/** The run that waits. Its abort answers for the user, with "no". */
interface Asker {
  sessionID: string;
  workspace: { id: string };
  signal: AbortSignal;
}

type Wish = Omit<PermissionRequest, 'id' | 'sessionID'>;

/** One list of texts for each question; null when the user would not answer. */
type Answers = string[][] | null;

interface Open<Reply> {
  asker: Asker;
  settle(reply: Reply): void;
}

/** The open questions and permission requests of the runs, and the permissions that are always given. */
export class UserRequests {
  private readonly permissions = new Map<string, Open<PermissionResponse> & { wish: Wish }>();
  private readonly questions = new Map<string, Open<Answers> & { request: QuestionRequest }>();
  /** The last in line of each session. Only one request is open at a time: any answer clears the host's waiting mark. */
  private readonly lines = new Map<string, Promise<unknown>>();
  /** By workspace. Compared as texts: an approved `rm *.tmp` is no pattern. */
  private readonly alwaysAllowed = new Map<string, Set<string>>();

  constructor(private readonly journal: SessionJournal) {}

  /** Resolves with whether the user agrees. */
  async askPermission(asker: Asker, wish: Wish): Promise<boolean> {
    const ask = () => this.askNow(asker, wish);
    // Passed for both outcomes, so that an aborted request before this one does not stop the line.
    const turn = (this.lines.get(asker.sessionID) ?? Promise.resolve()).then(ask, ask);
    this.lines.set(asker.sessionID, turn);
    try {
      return await turn;
    } finally {
      // A later request may have joined the line meanwhile. Deleting its entry would let the next
      // one start beside it.
      if (this.lines.get(asker.sessionID) === turn) this.lines.delete(asker.sessionID);
    }
  }

  answerPermission(sessionID: string, requestID: string, response: PermissionResponse): void {
    const open = this.permissions.get(requestID);
    // A reply that comes too late or names another session is ignored, whereas `answerQuestion`
    // refuses it.
    if (open?.asker.sessionID === sessionID) open.settle(response);
  }

  forgetAnswers(workspaceID: string): void {
    this.alwaysAllowed.delete(workspaceID);
  }

  async askQuestions(asker: Asker, asked: Pick<QuestionRequest, 'questions' | 'tool'>): Promise<Answers> {
    const { sessionID, signal } = asker;
    const id = newId('que');
    const answers = await waitForReply<Answers>(signal, null, (settle) => {
      this.journal.publish(sessionID, 'question.asked', { id, ...asked });
      this.questions.set(id, { asker, settle, request: { id, sessionID, ...asked } });
    });
    this.questions.delete(id);
    // Only null counts as a rejection; an empty list is still a reply. After an abort the
    // rejection is published too, before the abort is thrown.
    this.journal.publish(sessionID, answers ? 'question.replied' : 'question.rejected', { requestID: id });
    signal.throwIfAborted();
    return answers;
  }

  openQuestions(workspaceID: string, sessionID?: string): QuestionRequest[] {
    return [...this.questions.values()]
      .filter(({ asker }) => asker.workspace.id === workspaceID && (!sessionID || asker.sessionID === sessionID))
      .map(({ request }) => request);
  }

  answerQuestion(sessionID: string, requestID: string, answers: Answers): void {
    const open = this.questions.get(requestID);
    if (open?.asker.sessionID !== sessionID) throw new Refusal('request_not_found', 'The question is no longer open');
    open.settle(answers);
  }

  private async askNow(asker: Asker, wish: Wish): Promise<boolean> {
    const { sessionID, workspace, signal } = asker;
    // Checked when its turn comes and not when it joins the line: an "always" for the request
    // before it may cover this one by now.
    if (this.isCovered(asker, wish)) return true;

    const id = newId('per');
    const response = await waitForReply<PermissionResponse>(signal, 'reject', (settle) => {
      this.journal.publish(sessionID, 'permission.asked', { id, requestID: id, ...wish });
      this.permissions.set(id, { asker, settle, wish });
    });
    this.permissions.delete(id);
    this.journal.publish(sessionID, 'permission.replied', { requestID: id, response });
    if (response === 'always') this.remember(workspace.id, wish);
    // An abort arrives here as "reject". Throwing keeps it apart from a real refusal by the user.
    signal.throwIfAborted();
    return response !== 'reject';
  }

  private isCovered({ workspace }: Asker, wish: Wish): boolean {
    const allowed = this.alwaysAllowed.get(workspace.id);
    return isAlwaysAllowed(wish, (permission, pattern) => allowed?.has(keyOf(permission, pattern)) ?? false);
  }

  /**
   * Keeps only the first pattern of the wish.
   */
  private remember(workspaceID: string, { permission, patterns: [pattern] }: Wish): void {
    const allowed = this.alwaysAllowed.get(workspaceID) ?? new Set();
    this.alwaysAllowed.set(workspaceID, allowed.add(keyOf(permission, pattern)));
    // Several sub-agents often wait for the same answer. It is stored only once.
    for (const { asker, settle, wish } of this.permissions.values()) {
      // With "once", the released request does not store its own pattern as well.
      if (asker.workspace.id === workspaceID && this.isCovered(asker, wish)) settle('once');
    }
  }
}

function keyOf(permission: string, pattern: string): string {
  // As JSON, the two texts cannot run together: "a" with "b c" and "a b" with "c" give different
  // keys.
  return JSON.stringify([permission, pattern]);
}

function waitForReply<Reply>(
  signal: AbortSignal,
  whenAborted: Reply,
  open: (settle: (reply: Reply) => void) => void,
): Promise<Reply> {
  return new Promise((resolve) => {
    // Rejects before `open` runs, so an aborted run publishes no request.
    signal.throwIfAborted();
    const giveUp = () => resolve(whenAborted);
    open((reply) => {
      // The signal can outlive the request, and each answered one would leave a listener on it.
      signal.removeEventListener('abort', giveUp);
      resolve(reply);
    });
    signal.addEventListener('abort', giveUp, { once: true });
  });
}
