import { readUnsentText, writeUnsentText } from '../../shell/host/unsent-texts.ts';

const nameFor = (learningId: string) => `employee-experience.${learningId}`;

/** Stores the unsaved correction of a learning. Null removes it. */
export function keepExperience(learningId: string, text: string | null): void {
  writeUnsentText(nameFor(learningId), text);
}

export function keptExperience(learningId: string): string | null {
  const kept = readUnsentText(nameFor(learningId));
  return typeof kept === 'string' ? kept : null;
}
