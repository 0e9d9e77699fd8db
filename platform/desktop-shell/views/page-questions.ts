import { setTimeout as pause } from 'node:timers/promises';
import type { PageTarget } from '../chromium/page-target.ts';
import type { EventPayload } from '../chromium/protocol-client.ts';
import type { PageViewEvents } from '../shell.ts';
import type { ViewFrames } from './view-frames.ts';
import type { ViewScreen } from './view-screen.ts';

const ANSWER_LIMIT_MS = 1500;
/** A script that still runs is ended, but only when it is certain that nobody waits for it any more. */
const SCRIPT_LIMIT_MS = ANSWER_LIMIT_MS + 100;

interface QuestionNeeds {
  target: PageTarget;
  frames: ViewFrames;
  screen: ViewScreen;
  /** Passes on what the page says. False when nobody listens. */
  tell<Name extends 'leave-asked' | 'question-asked' | 'alerted'>(name: Name, event: PageViewEvents[Name]): boolean;
}

interface OpenQuestion {
  answer(accept: boolean, input?: string): void;
  isAboutLeaving: boolean;
  /** Aborted when the page no longer waits. */
  waiting: AbortController;
}

/**
 * What a page tells its user by `alert()` and asks them: whether to leave it, and by `confirm()` and `prompt()`. The browser
 * holds the page, with all that it would send, until there is an answer. Where nobody can give one, the shell does at once:
 * the page is left, and all else gets "Cancel".
 */
export class PageQuestions {
  /** The question that the page waits for. */
  private open: OpenQuestion | null = null;
  /** Whether a handler for leaving the shown document did not end in time. It would not do so at the next step either. */
  isStuck = false;
  private isHostStep = false;
  private isBeingAsked = false;

  constructor(private readonly needs: QuestionNeeds) {
    const { session } = needs.target;
    session.on('Page.javascriptDialogOpening', (dialog) => this.hear(dialog));
    session.on('Page.javascriptDialogClosed', () => this.close());
    session.onEnd(() => this.close());
    needs.target.onCrash(() => this.close());
    needs.target.onDocument(() => {
      this.isStuck = false;
      this.endStep();
    });
  }

  isOpen(): boolean {
    return this.open !== null;
  }

  /** Call this before the host leads the page elsewhere. Until `endStep` or the next document, nobody is asked. */
  beginStep(): void {
    this.isHostStep = true;
    this.dismiss();
  }

  /** Ends the question that the page waits for, as "Cancel" does. */
  dismiss(): void {
    this.open?.answer(false);
  }

  endStep(): void {
    this.isHostStep = false;
  }

  async asksToStay(): Promise<boolean> {
    if (this.open?.isAboutLeaving) return true;
    const { screen, frames } = this.needs;
    if (!screen.isUsedByUser) return false;
    this.isBeingAsked = true;
    // It could not answer while it waits itself.
    this.dismiss();
    const answer = screen.afterTyping().then(() => frames.asksToStay(SCRIPT_LIMIT_MS));
    const isAsking = await Promise.race([answer, pause(ANSWER_LIMIT_MS, 'unknown', { ref: false })]);
    this.isBeingAsked = false;
    this.isStuck = isAsking === 'unknown';
    return isAsking === true;
  }

  private close(): void {
    const { open } = this;
    this.open = null;
    open?.waiting.abort();
  }

  private hear({ type, url, message: text, defaultPrompt = '' }: EventPayload<'Page.javascriptDialogOpening'>): void {
    const { target, screen, tell } = this.needs;
    const answer = (accept: boolean, promptText?: string) => {
      // The page may have gone on, and ask something else now.
      if (this.open?.answer !== answer) return;
      this.close();
      target.session.post('Page.handleJavaScriptDialog', { accept, promptText });
    };
    const isAboutLeaving = type === 'beforeunload';
    const waiting = new AbortController();
    const { signal } = waiting;
    this.open = { answer, isAboutLeaving, waiting };
    if (type === 'alert') {
      answer(true);
      if (screen.isUserActing()) tell('alerted', { text });
    } else if (isAboutLeaving) {
      if (this.isHostStep || !screen.isUsedByUser || !tell('leave-asked', { answer, signal })) answer(true);
    } else {
      const isAwaited = screen.isUserWaiting();
      const answerBox = (input: string | null) => {
        // The next question of the page is for the same user, however long they have taken for this one.
        if (isAwaited && this.open?.answer === answer) screen.noteUserAct();
        answer(input !== null, input ?? undefined);
      };
      const input = type === 'prompt' ? defaultPrompt : null;
      const question = { url, text, input, isAwaited, answer: answerBox, signal };
      // As in every browser, a page can't ask anything while it is asked whether to leave it.
      if (this.isHostStep || this.isBeingAsked || !tell('question-asked', question)) answer(false);
    }
  }
}
