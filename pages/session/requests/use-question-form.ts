import type { Question } from '@velmor/shared/agent-server/question';
import { isRecord } from '@velmor/shared/is-record';
import { useEffect, useRef, useState } from 'react';
import { messageOf } from '../../shell/base/error-message.ts';
import { readUnsentText, readUnsentTexts, writeUnsentText } from '../../shell/host/unsent-texts.ts';
import { startKeyNotice } from './notice-time.ts';

/** Long enough to see the option as chosen before the next sub-question replaces it. */
const PICK_DELAY_MS = 150;

/** What the user has entered for one sub-question. */
interface Entry {
  /** Labels, in the order of choosing. */
  selection: string[];
  freeText: string;
  /** The option that Enter picks. */
  highlight: number;
}

const ANSWERS = 'answers.';

const EMPTY: Entry = { selection: [], freeText: '', highlight: 0 };

interface FormState {
  /** The session that shows the question. */
  sessionId?: string | null;
  /** The sub-question on show. */
  index: number;
  /** One for each sub-question. */
  entries: Entry[];
}

export interface QuestionAnswers {
  /** The session that gets back the texts of a question that ends without an answer. */
  sessionId?: string | null;
  /** Sends one list of texts for each sub-question. */
  onReply(answers: string[][]): Promise<void>;
  /** Rejects the question. */
  onClose(): Promise<void>;
}

export type QuestionForm = ReturnType<typeof useQuestionForm>;

/**
 * Shows the sub-questions of one request one after another, and sends the answers after the last one. The user may go
 * back and forth between them. What was entered is kept under the request's key, because the form goes when another
 * session is shown.
 */
export function useQuestionForm(key: string, questions: Question[], { sessionId, onReply, onClose }: QuestionAnswers) {
  const [state, setState] = useState<FormState>(
    () => readState(key) ?? { sessionId, index: 0, entries: questions.map(() => EMPTY) },
  );
  const [expanded, setExpanded] = useState(true);
  const [inFlight, setInFlight] = useState(false);
  const [error, setError] = useState<string | null>(null);
  const pickTimer = useRef<number>(undefined);
  const cancelPick = () => window.clearTimeout(pickTimer.current);
  useEffect(() => () => window.clearTimeout(pickTimer.current), []);
  useEffect(() => keepState(key, state), [key, state]);

  const { index, entries } = state;
  const entry = entries[index] ?? EMPTY;
  const current = questions[index];
  const isLast = index === questions.length - 1;
  const allowsText = current?.custom !== false;
  const canSubmit = !inFlight && answerOf(entry, current).length > 0;

  /** With `keepsTexts`, what has been written stays stored, and goes into the composer when the question has gone. */
  async function run(action: () => Promise<void>, keepsTexts = false) {
    if (inFlight) return;
    cancelPick();
    setInFlight(true);
    setError(null);
    // Before the request: the run may end before its answer arrives, and the texts must not come back then.
    if (!keepsTexts) keepState(key, null);
    try {
      await action();
      if (!keepsTexts) keepState(key, null);
    } catch (failure) {
      // Stores it again.
      setState((latest) => ({ ...latest }));
      setExpanded(true);
      setError(messageOf(failure));
    } finally {
      setInFlight(false);
    }
  }

  function goTo(target: number) {
    cancelPick();
    startKeyNotice();
    setState((latest) => ({ ...latest, index: target }));
  }

  function enter(change: Partial<Entry>) {
    setState((latest) => ({
      ...latest,
      entries: latest.entries.map((each, position) => (position === index ? { ...each, ...change } : each)),
    }));
  }

  function goOn(entered: Entry[]) {
    if (isLast) void run(() => onReply(entered.map((each, position) => answerOf(each, questions[position]))));
    else goTo(index + 1);
  }

  function pick(highlight: number) {
    const label = current?.options[highlight]?.label;
    if (label === undefined || inFlight) return;
    const { selection } = entry;
    if (current?.multiple) {
      const toggled = selection.includes(label) ? selection.filter((each) => each !== label) : [...selection, label];
      enter({ highlight, selection: toggled });
      return;
    }
    const picked = { ...entry, highlight, selection: [label] };
    enter(picked);
    if (allowsText) return;
    // A second pick within the delay replaces the first.
    cancelPick();
    pickTimer.current = window.setTimeout(() => goOn(entries.with(index, picked)), PICK_DELAY_MS);
  }

  return {
    ...entry,
    index,
    current,
    total: questions.length,
    isLast,
    allowsText,
    canSubmit,
    expanded,
    inFlight,
    error,
    setExpanded,
    goTo,
    pick,
    setHighlight: (highlight: number) => enter({ highlight }),
    setFreeText: (freeText: string) => enter({ freeText }),
    submit() {
      if (canSubmit) goOn(entries);
    },
    close: () => void run(onClose, Boolean(state.sessionId)),
  };
}

/**
 * What the user has written for questions of this session. Call it when none is waiting: a question that is still stored
 * then has ended without an answer, because the user has rejected it, the run was stopped or the program has ended.
 */
export function takeUnansweredTexts(sessionId: string): string {
  const texts: string[] = [];
  for (const key of readUnsentTexts(ANSWERS).keys()) {
    const state = readState(key);
    if (state?.sessionId !== sessionId) continue;
    // Whole, because the user may be about to add the next word.
    texts.push(...state.entries.map(({ freeText }) => freeText));
    keepState(key, null);
  }
  return texts.filter((text) => text.trim() !== '').join('\n');
}

function answerOf({ selection, freeText }: Entry, question: Question | undefined): string[] {
  const text = question?.custom === false ? '' : freeText.trim();
  return text ? [...selection, text] : selection;
}

function keepState(key: string, state: FormState | null): void {
  const isEmpty = !state?.entries.some(({ selection, freeText }) => freeText || selection.length > 0);
  writeUnsentText(ANSWERS + key, isEmpty ? null : state);
}

function readState(key: string): FormState | null {
  const stored = readUnsentText(ANSWERS + key);
  return isRecord(stored) && Array.isArray(stored.entries) ? (stored as unknown as FormState) : null;
}
