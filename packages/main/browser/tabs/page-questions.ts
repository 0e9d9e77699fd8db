import type { Dialogs, PageView, ShellWindow, Unsubscribe } from '@velmor/desktop-shell';
import type { BrowserTabRecord } from './browser-tab.ts';

/** The box has room for a few sentences. */
const MAX_QUESTION_LENGTH = 500;
const BUTTONS: [string, string] = ['确定', '取消'];

/** How the user is asked. */
export interface UserQuestions {
  dialogs: Pick<Dialogs, 'showMessage' | 'askText'>;
  mainWindow(): ShellWindow | null;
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
  { dialogs, mainWindow, mayDiscardInput }: UserQuestions,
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
    page.on('question-asked', ({ url, text, input, isAwaited, answer, signal }) => {
      const question = text.slice(0, MAX_QUESTION_LENGTH);
      if (!isAwaited) {
        tab.tellAgent(`The page has asked "${question}", and got the answer "Cancel".`);
        return answer(null);
      }
      noteQuestion(question, signal);
      const asker = URL.parse(url)?.host || '网页';
      const window = mainWindow();
      // The window is not covered: a page can ask without end, and its tab has to stay within reach.
      const inFrontOf = window?.isVisible() ? window : undefined;
      const box = { title: `${asker} 询问`, message: asker, detail: question, buttons: BUTTONS, inFrontOf, signal };
      if (input !== null) return void dialogs.askText({ ...box, text: input }).then(answer);
      const pressed = dialogs.showMessage({ ...box, kind: 'information', cancelButton: 1 });
      void pressed.then((button) => answer(button === 0 ? '' : null));
    }),
  ];
}
