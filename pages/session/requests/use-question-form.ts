import type { Question } from '@velmor/shared/agent-server/question';
import { isRecord } from '@velmor/shared/is-record';
import { useEffect, useRef, useState } from 'react';
import { messageOf } from '../../shell/base/error-message.ts';
import { readUnsentText, writeUnsentText } from '../../shell/host/unsent-texts.ts';

/** Long enough to see the option as chosen before the next sub-question replaces it. */
const PICK_DELAY_MS = 150;

/** The sub-question on show and what the user has entered for it. */
interface Step {
  index: number;
  /** Labels, in the order of choosing. */
  selection: string[];
  freeText: string;
  /** The option that Enter picks. */
  highlight: number;
}

const ANSWERS = 'answers.';

const stepAt = (index: number): Step => ({ index, selection: [], freeText: '', highlight: 0 });

/** What the user has entered for one request. */
interface Entries {
  step: Step;
  /** One list of texts for each sub-question. */
  answers: string[][];
}

export interface QuestionAnswers {
  /** Sends one list of texts for each sub-question. */
  onReply(answers: string[][]): Promise<void>;
  /** Rejects the question. */
  onClose(): Promise<void>;
}

export type QuestionForm = ReturnType<typeof useQuestionForm>;

/**
 * Shows the sub-questions of one request one after another, and sends the answers after the last one. What the user has
 * entered is kept under the request's key, because the form goes when another session is shown.
 */
export function useQuestionForm(key: string, questions: Question[], { onReply, onClose }: QuestionAnswers) {
  const [kept] = useState(() => readEntries(key));
  const [step, setStep] = useState(kept?.step ?? stepAt(0));
  const [answers, setAnswers] = useState(() => kept?.answers ?? questions.map((): string[] => []));
  const [expanded, setExpanded] = useState(true);
  const [inFlight, setInFlight] = useState(false);
  const [error, setError] = useState<string | null>(null);
  const pickTimer = useRef<number>(undefined);
  const cancelPick = () => window.clearTimeout(pickTimer.current);
  useEffect(() => () => window.clearTimeout(pickTimer.current), []);
  useEffect(() => keepEntries(key, { step, answers }), [key, step, answers]);

  const { index, selection } = step;
  const current = questions[index];
  const isLast = index === questions.length - 1;
  const allowsText = current?.custom !== false;
  const freeText = allowsText ? step.freeText.trim() : '';
  const canSubmit = !inFlight && (freeText !== '' || selection.length > 0);

  async function run(action: () => Promise<void>) {
    if (inFlight) return;
    cancelPick();
    setInFlight(true);
    setError(null);
    try {
      await action();
      keepEntries(key, null);
    } catch (failure) {
      setExpanded(true);
      setError(messageOf(failure));
    } finally {
      setInFlight(false);
    }
  }

  function goTo(target: number) {
    cancelPick();
    setStep(stepAt(target));
  }

  function record(answer: string[]) {
    const recorded = answers.with(index, answer);
    setAnswers(recorded);
    if (isLast) void run(() => onReply(recorded));
    else goTo(index + 1);
  }

  function pick(highlight: number) {
    const label = current?.options[highlight]?.label;
    if (label === undefined || inFlight) return;
    if (current?.multiple) {
      const toggled = selection.includes(label) ? selection.filter((each) => each !== label) : [...selection, label];
      setStep({ ...step, highlight, selection: toggled });
      return;
    }
    setStep({ ...step, highlight, selection: [label] });
    if (allowsText) return;
    // A second pick within the delay replaces the first.
    cancelPick();
    pickTimer.current = window.setTimeout(() => record([label]), PICK_DELAY_MS);
  }

  return {
    ...step,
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
    setHighlight: (highlight: number) => setStep((latest) => ({ ...latest, highlight })),
    setFreeText: (text: string) => setStep({ ...step, freeText: text }),
    submit() {
      if (canSubmit) record(freeText ? [...selection, freeText] : selection);
    },
    close: () => void run(onClose),
  };
}

function keepEntries(key: string, entries: Entries | null): void {
  const { step, answers = [] } = entries ?? {};
  const isEmpty = !step?.freeText && !step?.selection.length && answers.every((answer) => answer.length === 0);
  writeUnsentText(ANSWERS + key, isEmpty ? null : entries);
}

function readEntries(key: string): Entries | null {
  const stored = readUnsentText(ANSWERS + key);
  return isRecord(stored) ? (stored as unknown as Entries) : null;
}
