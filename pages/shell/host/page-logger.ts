import type { LogLevel } from '@velmor/shared/actions/log';
import { sendToHost } from './page-bridge.ts';

/** Writes to the host's log file. Logging never fails its caller. */
export const rendererLogger = {
  debug: (...values: unknown[]) => write('debug', values),
  info: (...values: unknown[]) => write('info', values),
  warn: (...values: unknown[]) => write('warn', values),
  error: (...values: unknown[]) => write('error', values),
};

/** Whatever no page code caught ends up in the log. */
export function installErrorHooks(): void {
  window.addEventListener('error', (event) => rendererLogger.error(event.message || '未知错误'));
  window.addEventListener('unhandledrejection', ({ reason }) =>
    rendererLogger.error(reason instanceof Error ? reason.message : String(reason)),
  );
}

function write(level: LogLevel, values: unknown[]): void {
  try {
    const message = values.map(textOf).join(' ');
    if (message.trim() === '' || message.trim() === '{}') return;
    sendToHost('log:write', { level, message, source: 'renderer', category: 'general' });
  } catch {
    // There is no better place to say that the log cannot be reached.
  }
}

function textOf(value: unknown): string {
  if (typeof value === 'string') return value;
  try {
    return JSON.stringify(value instanceof Error ? recordOf(value) : value) ?? '';
  } catch {
    return String(value);
  }
}

/** An error's own facts do not appear in its JSON form. */
function recordOf(error: Error): object {
  const { cause } = error;
  return { ...factsOf(error), cause: cause instanceof Error ? factsOf(cause) : cause, ...error };
}

const factsOf = ({ name, message, stack }: Error) => ({ name, message, stack });
