import { useInsertionEffect, useState } from 'react';
import { flushSync } from 'react-dom';
import { useStableCallback } from '../base/stable-callback.ts';
import { useTranslation } from '../base/translation.ts';
import { sendToHost } from '../host/page-bridge.ts';
import { useQuestion } from './question.ts';

/** Runs `close` at once while nothing would be lost, and else only if the user agrees to lose it. */
type Leave = (close: () => void) => void;

export interface TypedInput {
  /** Belongs on the element around the fields. */
  onInput(): void;
  leave: Leave;
}

interface TypedInputOptions {
  /** The form opens with a text that the user has typed earlier. */
  typedBefore?: boolean;
  /** The text is stored elsewhere, so it is only lost when the form itself is closed. */
  stored?: boolean;
}

/** The open forms whose text is stored nowhere, the one that was typed into last at the end. */
const typedForms: Leave[] = [];

/** For what replaces the views that forms are open in. */
export function leaveTypedForms(next: () => void): void {
  const leave = typedForms.at(-1);
  if (leave) leave(next);
  else next();
}

export function holdsTypedForm(): boolean {
  return typedForms.length > 0;
}

/**
 * For forms that Escape, a click beside them or a "back" button closes: none of these may discard what was typed. Other
 * ways out of the page ask too: those that use `leaveTypedForms`, and in the host those that end or reload the page.
 */
export function useTypedInput({ typedBefore = false, stored = false }: TypedInputOptions = {}): TypedInput {
  const askToDiscard = useDiscardQuestion();
  const [typed, setTyped] = useState(typedBefore);
  const leave = useStableCallback(async (close: () => void) => {
    if (typed) {
      if (!(await askToDiscard())) return;
      // At once: `close` may ask the open forms again.
      flushSync(() => setTyped(false));
    }
    close();
  });

  const isAtRisk = typed && !stored;
  // React ends other effects also when it only hides the program behind the login view, where the form keeps its text.
  useInsertionEffect(() => {
    if (!isAtRisk) return;
    typedForms.push(leave);
    sendToHost('window:setUnsavedInput', { unsaved: true });
    return () => {
      typedForms.splice(typedForms.indexOf(leave), 1);
      if (typedForms.length === 0) sendToHost('window:setUnsavedInput', { unsaved: false });
    };
  }, [isAtRisk, leave]);

  return { onInput: () => setTyped(true), leave };
}

/**
 * Gives a function that asks whether to lose what was typed. Its answers are those of `useQuestion`.
 * @param description What exactly would be lost.
 */
export function useDiscardQuestion(description?: string): () => ReturnType<ReturnType<typeof useQuestion>> {
  const { t } = useTranslation();
  const ask = useQuestion();
  return () =>
    ask({
      danger: true,
      title: t('common.discardTitle'),
      description: description ?? t('common.discardDescription'),
      confirmText: t('common.discard'),
      cancelText: t('common.keepEditing'),
    });
}
