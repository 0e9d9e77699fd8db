import { fieldsOf } from '@velmor/shared/is-record';
import { trimmedText } from '../../core/base/json-texts.ts';

const KNOWN: Record<string, string> = {
  success: 'passed',
  successful: 'passed',
  passed: 'passed',
  pass: 'passed',
  failure: 'failed',
  failed: 'failed',
  error: 'failed',
  canceled: 'failed',
  cancelled: 'failed',
  timed_out: 'failed',
  pending: 'running',
  expected: 'running',
  queued: 'running',
  running: 'running',
  in_progress: 'running',
  created: 'running',
  waiting: 'running',
};

/** The state of a pipeline in one vocabulary. A service gives it as a text, or as the `status` or `state` of a record. */
export function normalizePipelineStatus(value: unknown): string | null {
  const { status, state } = fieldsOf(value);
  const text = [value, status, state].map(trimmedText).find(Boolean)?.toLowerCase();
  if (text === undefined) return null;
  return Object.hasOwn(KNOWN, text) ? (KNOWN[text] ?? text) : text;
}
