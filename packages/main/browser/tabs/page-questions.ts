import type { Dialogs, PageView, Unsubscribe } from '@velmor/desktop-shell';
import type { BrowserTabRecord } from './browser-tab.ts';

/** The box has room for a few sentences. */
const MAX_QUESTION_LENGTH = 500;
const BUTTONS: [string, string] = ['确定', '取消'];

/** How the user is asked. */
export interface UserQuestions {
  dialogs: Pick<Dialogs, 'showMessage' | 'askText'>;
  /** Whether a page may be left that asks its user to stay. The signal ends the question. */
  mayDiscardInput(signal: AbortSignal): Promise<boolean>;
}

/**
 * A page waits while its question is open. The user answers what follows from their own use of the page. While the agent
 * uses it, the user may be absent: their text stays, and the agent is told what the page has asked.
 */
export function answerPageQuestions(
  tab: BrowserTabRecord,
  page: PageView,
  { dialogs, mayDiscardInput }: UserQuestions,
): Unsubscribe[] {
  const noteQuestion = (question: string, signal: AbortSignal) => {
    tab.openQuestion = question;
    signal.addEventListener('abort', () => (tab.openQuestion = null));
  };
  return [
    page.on('leave-asked', ({ answer, signal }) => {
      if (!tab.isUsedByAgent) {
        noteQuestion('Leave this page?', signal);
        return void mayDiscardInput(signal).then(answer);
      }
      answer(!tab.holdsUserWork);
      if (tab.holdsUserWork) tab.tellAgent('The page has not been left, because the user has unsaved text in it.');
    }),
    page.on('question-asked', ({ text, input, answer, signal }) => {
      const message = text.slice(0, MAX_QUESTION_LENGTH);
      if (!page.isUserActing()) {
        tab.tellAgent(`The page has asked "${message}", and got the answer "Cancel".`);
        return answer(null);
      }
      noteQuestion(message, signal);
      // Without a window: a page can ask without end, and its tab has to stay within reach.
      const title = `${URL.parse(page.url)?.host || '网页'} 询问`;
      const box = { title, message, buttons: BUTTONS, signal };
      if (input !== null) return void dialogs.askText({ ...box, text: input }).then(answer);
      const pressed = dialogs.showMessage({ ...box, kind: 'information', cancelButton: 1 });
      void pressed.then((button) => answer(button === 0 ? '' : null));
    }),
  ];
}
