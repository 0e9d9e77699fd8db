/*
 * Types the log entry that a page sends to the host, with fixed source and category.
 */
import type { Send } from './action.ts';

export type LogLevel = 'error' | 'warn' | 'info' | 'debug';

export interface LogActions {
  'log:write': Send<{ level: LogLevel; message: string; source: 'renderer'; category: 'general'; extra?: unknown }>;
}
