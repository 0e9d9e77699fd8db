import type { ChildProcess } from 'node:child_process';
import { createInterface } from 'node:readline';
import type { Readable } from 'node:stream';
import { SET_ASIDE_ATTRIBUTE } from '@velmor/shared/database-faults';
import { fieldsOf } from '@velmor/shared/is-record';
import type { Logger } from '../../core/base/host-logger.ts';
import { trimmedText } from '../../core/base/json-texts.ts';

/** What the lines on the server's output tell besides the text for the log. */
interface OutputEvents {
  /** The server accepts connections on its port. */
  onListening(): void;
  /** Called with the path of each damaged database that the server has set aside. */
  onSetAside(file: string): void;
}

const TAG = '[halden-server]';
/** The server logs this once, followed by its address. */
const LISTENING = 'Listening on ';

const WINDOWS_STATUS_NAMES: Record<number, string> = {
  3221225477: 'STATUS_ACCESS_VIOLATION',
  3221225495: 'STATUS_NO_MEMORY',
  3221225501: 'STATUS_ILLEGAL_INSTRUCTION',
  3221225781: 'STATUS_DLL_NOT_FOUND',
  3221226505: 'STATUS_STACK_BUFFER_OVERRUN',
};

/** Copies the server's warnings and errors into the host's log. The rest stands in the server's own log file. */
export function attachLogParsers(
  { stdout, stderr }: Pick<ChildProcess, 'stdout' | 'stderr'>,
  log: Logger,
  events: OutputEvents,
): void {
  onLine(stdout, (line) => logOutputLine(line, log, events));
  onLine(stderr, (line) => log.warn(`${TAG} ${line}`));
}

/** On Windows a large code is a status of the system, which people know by its hexadecimal form. */
export function exitCodeText(code: number | null, platform = process.platform): string {
  if (code === null || platform !== 'win32' || code < 0x80000000) return String(code);
  const status = [`0x${code.toString(16).toUpperCase()}`, WINDOWS_STATUS_NAMES[code]].filter(Boolean);
  return `${code} (${status.join(' ')})`;
}

function onLine(input: Readable | null, listener: (line: string) => void): void {
  if (!input) return;
  createInterface({ input }).on('line', (line) => {
    if (line.trim()) listener(line.trim());
  });
}

function logOutputLine(line: string, log: Logger, { onListening, onSetAside }: OutputEvents): void {
  let entry: Record<string, unknown>;
  try {
    entry = fieldsOf(JSON.parse(line));
  } catch {
    log.info(`${TAG} ${line}`);
    return;
  }
  if (trimmedText(entry.body).startsWith(LISTENING)) onListening();
  const severity = trimmedText(entry.severityText).toLowerCase();
  if (severity !== 'error' && severity !== 'warn') return;
  const attributes = fieldsOf(entry.attributes);
  const component = trimmedText(attributes['service.component']);
  log[severity](`${TAG} ${component && `[${component}] `}${entry.body ?? ''}`);
  const setAside = trimmedText(attributes[SET_ASIDE_ATTRIBUTE]);
  if (setAside) onSetAside(setAside);
}
