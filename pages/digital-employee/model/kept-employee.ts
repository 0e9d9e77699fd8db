import { fieldsOf } from '@velmor/shared/is-record';
import { readUnsentText, writeUnsentText } from '../../shell/host/unsent-texts.ts';
import type { EmployeeDraft } from './employee-rules.ts';

/** Each employee has its own stored form. */
const nameFor = ({ id = '' }: Pick<EmployeeDraft, 'id'>) => `employee-form.${id}`;

/** Adds to the stored form. It has only the changed fields: meanwhile, the host links the employee to new workspaces. */
export function keepEmployee(draft: EmployeeDraft, change: Partial<EmployeeDraft>): void {
  const name = nameFor(draft);
  writeUnsentText(name, { ...fieldsOf(readUnsentText(name)), ...change });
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
