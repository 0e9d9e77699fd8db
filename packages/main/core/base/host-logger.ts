/** How every host module writes its log. A message begins with the module's name in brackets: "[ConfigInjector] …". */
export interface Logger {
  info(first: unknown, ...more: unknown[]): void;
  warn(first: unknown, ...more: unknown[]): void;
  error(first: unknown, ...more: unknown[]): void;
  debug(first: unknown, ...more: unknown[]): void;
}

type Level = keyof Logger;

/** Where the lines go: the log manager of the running program. */
export type LogSink = Record<Level, (source: 'main', category: 'general', message: string) => void>;

let sink: LogSink | null = null;

/** Starts storing the host's log lines. Earlier lines are lost. */
export function publishLogManager(logManager: LogSink | null): void {
  sink = logManager;
}

export const hostLogger: Logger = {
  info: (...values) => write('info', values),
  warn: (...values) => write('warn', values),
  error: (...values) => write('error', values),
  debug: (...values) => write('debug', values),
};

function write(level: Level, values: unknown[]): void {
  sink?.[level]('main', 'general', values.map(serializeLogValue).join(' '));
}

/** Connections and whole requests are never logged: they are huge, contain cycles, and carry credentials. */
const DROPPED_KEYS = new Set(['config', 'request', 'response', 'socket', 'agent', 'req', 'res']);

/** The text of a logged value. It never throws: a log line must not break what it reports. */
export function serializeLogValue(value: unknown): string {
  if (typeof value === 'string') return value;
  const written = new WeakSet<object>();
  try {
    const text: string | undefined = JSON.stringify(value, (key, item: unknown) => {
      if (DROPPED_KEYS.has(key) || typeof item === 'function') return undefined;
      if (typeof item === 'bigint') return item.toString();
      if (typeof item !== 'object' || item === null) return item;
      if (written.has(item)) return '[Circular]';
      written.add(item);
      return item instanceof Error ? errorRecord(item) : item;
    });
    return text ?? plainText(value);
  } catch {
    return plainText(value);
  }
}

function errorRecord(error: Error): object {
  const { name, message, stack, cause } = error;
  const knownCause = cause instanceof Error ? { name: cause.name, message: cause.message, stack: cause.stack } : cause;
  return Object.assign({ name, message, stack, cause: knownCause }, error);
}

function plainText(value: unknown): string {
  try {
    return String(value);
  } catch {
    return Object.prototype.toString.call(value);
  }
}
