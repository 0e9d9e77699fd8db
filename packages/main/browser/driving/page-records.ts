/*
 * Turns the debugger's events into two short histories of a page, one for its console and one for
 * its network. Each event is offered to both converters, which give null for methods they don't
 * handle, so it ends up in one list at most. Both lists and the texts in them are bounded, so a
 * page that logs without end can't fill the memory.
 */
import { fieldsOf } from '@velmor/shared/is-record';

const MAX_CONSOLE_ENTRIES = 200;
const MAX_NETWORK_ENTRIES = 300;
const MAX_TEXT_LENGTH = 2000;

export interface ConsoleEntry {
  timestamp: number;
  level: string;
  text: string;
}

export type NetworkEntry = { timestamp: number; requestId: string; url: string } & (
  | { type: 'request'; method: string }
  | { type: 'response'; status: number }
  | { type: 'failed'; errorText: string }
);

/** The latest console messages and requests of a page, oldest first. */
export class PageRecords {
  readonly consoleEntries: ConsoleEntry[] = [];
  readonly networkEntries: NetworkEntry[] = [];

  /** Receives all events of the debugger, and stores those for the console and network records. */
  add(method: string, params: unknown): void {
    append(this.consoleEntries, consoleEntryOf(method, fieldsOf(params)), MAX_CONSOLE_ENTRIES);
    append(this.networkEntries, networkEntryOf(method, fieldsOf(params)), MAX_NETWORK_ENTRIES);
  }
}

function append<Entry>(entries: Entry[], entry: Entry | null, limit: number): void {
  // push gives the new length, so the 201st console entry is stored first and then the oldest one
  // leaves, which keeps the list at 200.
  if (entry && entries.push(entry) > limit) entries.shift();
}

function consoleEntryOf(method: string, event: Record<string, unknown>): ConsoleEntry | null {
  switch (method) {
    case 'Runtime.consoleAPICalled': {
      const values = Array.isArray(event.args) ? event.args.map(fieldsOf) : [];
      // Plain values arrive as value, and objects as description. With || instead of ??, a logged
      // 0 or false would be lost.
      const text = values.map(({ value, description }) => String(value ?? description ?? '')).join(' ');
      return { timestamp: timeOf(event), level: cut(event.type ?? 'log'), text: cut(text) };
    }
    case 'Log.entryAdded': {
      const entry = fieldsOf(event.entry);
      return { timestamp: timeOf(entry), level: cut(entry.level ?? 'log'), text: cut(entry.text) };
    }
    // The engine reports an uncaught error in neither of the above, and a broken page would look healthy.
    case 'Runtime.exceptionThrown': {
      const { text, exception } = fieldsOf(event.exceptionDetails);
      const { description, value } = fieldsOf(exception);
      return { timestamp: timeOf(event), level: 'error', text: cut(`${text} ${description ?? value ?? ''}`.trim()) };
    }
    default:
      return null;
  }
}

function networkEntryOf(method: string, event: Record<string, unknown>): NetworkEntry | null {
  const common = { timestamp: timeOf(event), requestId: cut(event.requestId) };
  switch (method) {
    case 'Network.requestWillBeSent': {
      const request = fieldsOf(event.request);
      return { ...common, type: 'request', method: cut(request.method ?? 'GET'), url: cut(request.url) };
    }
    case 'Network.responseReceived': {
      const response = fieldsOf(event.response);
      // A status that is missing or not a number becomes 0.
      return { ...common, type: 'response', status: Number(response.status) || 0, url: cut(response.url) };
    }
    case 'Network.loadingFailed':
      // The event carries no address. Its requestId leads to the request entry that has one, while
      // that is still stored.
      return { ...common, type: 'failed', url: '', errorText: cut(event.errorText ?? 'Network request failed') };
    default:
      return null;
  }
}

function timeOf(event: Record<string, unknown>): number {
  // Also replaces a timestamp of 0 or one that is not a number.
  return Number(event.timestamp) || Date.now();
}

function cut(value: unknown): string {
  const text = String(value ?? '');
  // A shortened text has 2003 characters: 2000 of its own and the dots.
  return text.length > MAX_TEXT_LENGTH ? `${text.slice(0, MAX_TEXT_LENGTH)}...` : text;
}
