import { fieldsOf } from '@velmor/shared/is-record';
import { readUnsentText, writeUnsentText } from '../../shell/host/unsent-texts.ts';
import type { EmployeeDraft } from './employee-rules.ts';

/** Each employee has its own stored form. */
const nameFor = ({ id = '' }: Pick<EmployeeDraft, 'id'>) => `employee-form.${id}`;

export function keepEmployee(draft: EmployeeDraft): void {
  writeUnsentText(nameFor(draft), draft);
}

export function forgetEmployee(draft: EmployeeDraft): void {
  writeUnsentText(nameFor(draft), null);
}

/** The stored form of the employee that `draft` is for. Null when there is none, or when it changes nothing. */
export function keptEmployee(draft: EmployeeDraft): EmployeeDraft | null {
  // Only `keepEmployee` writes it.
  const kept = { ...draft, ...(fieldsOf(readUnsentText(nameFor(draft))) as Partial<EmployeeDraft>) };
  return JSON.stringify(kept) === JSON.stringify(draft) ? null : kept;
}
