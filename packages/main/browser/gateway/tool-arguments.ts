/*
 * Reads single fields from untyped tool arguments and throws an invalidRequest error that names
 * the field when a value does not fit.
 */
import { invalidRequest } from '../driving/automation-errors.ts';

const IDENTIFIER = /^[\w.:-]{1,128}$/;

export type Arguments = Record<string, unknown>;

export function requiredText(fields: Arguments, name: string): string {
  const value = fields[name];
  if (typeof value !== 'string' || !value.trim()) throw invalidRequest(`${name} is required`);
  return value.trim();
}

export function optionalText(fields: Arguments, name: string): string | undefined {
  const value = fields[name] ?? '';
  if (typeof value !== 'string') throw invalidRequest(`${name} must be a string`);
  return value.trim() || undefined;
}

export function optionalNumber(fields: Arguments, name: string): number | undefined {
  // A null counts as missing, like ''. A 0 is a real value and passes, but the string "5" is
  // refused, not converted.
  const value = fields[name] ?? '';
  if (value === '') return undefined;
  if (typeof value !== 'number' || !Number.isFinite(value)) throw invalidRequest(`${name} must be a finite number`);
  return value;
}

export function limitedNumber(fields: Arguments, name: string, range: { min: number; max: number; usual: number }) {
  // Out-of-range numbers are moved to the nearest bound, not refused: with 1 to 100 and usual 80,
  // 250 gives 100 and a missing value 80.
  return Math.max(range.min, Math.min(range.max, optionalNumber(fields, name) ?? range.usual));
}

export function checkIdentifiers(identifiers: Record<string, string>): void {
  for (const [name, value] of Object.entries(identifiers)) {
    if (!IDENTIFIER.test(value)) throw invalidRequest(`${name} is invalid`);
  }
}
