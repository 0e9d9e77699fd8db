import type { Logger } from '../base/host-logger.ts';

const ANSWER_LIMIT_MS = 300_000;

export interface QuestionKind {
  idPrefix: string;
  /** The answer when the user gives none. */
  fallback: string;
  /** The beginnings of the three log lines. */
  notSent: string;
  timedOut: string;
  unknownId: string;
}

/** Sends the question with this id to the pages, and calls `onFailure` for a window that it could not reach. */
type SendQuestion = (requestId: string, onFailure: (error: unknown) => void) => void;

/** Questions that the host has sent to the pages, which answer with an action. Each settles exactly once. */
export class OpenQuestions {
  private readonly open = new Map<string, { send(): void; settle(choice: string): void }>();

  constructor(
    private readonly kind: QuestionKind,
    private readonly log: Logger,
  ) {}

  /** Gives the page's choice as it was sent. `signal` withdraws the question. */
  ask(sendQuestion: SendQuestion, signal?: AbortSignal): Promise<string> {
    const { idPrefix, fallback, notSent, timedOut } = this.kind;
    if (signal?.aborted) return Promise.resolve(fallback);
    const id = `${idPrefix}-${Date.now()}-${Math.random().toString(36).slice(2, 8)}`;
    return new Promise((resolve) => {
      const settle = (choice: string) => {
        clearTimeout(timer);
        signal?.removeEventListener('abort', giveUp);
        this.open.delete(id);
        resolve(choice);
      };
      const giveUp = () => settle(fallback);
      const timer = setTimeout(() => {
        this.log.warn(timedOut, id);
        giveUp();
      }, ANSWER_LIMIT_MS).unref();
      const send = () =>
        sendQuestion(id, (error) => {
          this.log.warn(notSent, error);
          giveUp();
        });
      signal?.addEventListener('abort', giveUp);
      this.open.set(id, { send, settle });
      send();
    });
  }

  /** False when no question with this id is open. */
  answer(requestId: string, choice: string): boolean {
    const question = this.open.get(requestId);
    if (question) question.settle(choice);
    else this.log.warn(this.kind.unknownId, requestId);
    return question !== undefined;
  }

  /** Sends every open question again, with its id and its remaining time. */
  repeat(): void {
    for (const { send } of this.open.values()) send();
  }
}
