import { fieldsOf } from '@velmor/shared/is-record';
import { readOnFrom } from '../../driving/accessibility-outline.ts';
import type { BrowserErrorCode, BrowserErrorPayload } from '../../driving/automation-errors.ts';

/** The agent server cuts a tool's output at 32 KiB, and the model could not ask for the rest. */
const MAX_TEXT_BYTES = 30_000;

const OPEN_AGAIN = 'The handle has ended. Call open again; what was typed into the old tab is not in the new one.';

/** In place of the gateway's suggested actions, some of which name tools that a model cannot use. */
const ADVICE: Partial<Record<BrowserErrorCode, string>> = {
  LEASE_EXPIRED: OPEN_AGAIN,
  TAB_CLOSED: OPEN_AGAIN,
  RENDERER_GONE: 'The page has crashed or was replaced. Call open again.',
  STALE_REF: 'The page has changed, or the element is hidden or covered. Take a new snapshot and use its references.',
  USER_ACTIVE: 'Wait until the user has stopped, then take a new snapshot. If it happens again, ask the user.',
  RUNTIME_NOT_FOUND: 'The browser is available only for a workspace that the user has opened in the app.',
  TIMEOUT: 'Take a snapshot to see where the page stands before you try again.',
};
const ADVICE_OF_ACTION: Partial<Record<string, string>> = {
  close_an_unused_tab:
    'All 8 tabs of this workspace are in use. Close one of yours that you no longer need. If you have none, other tasks ' +
    'use them, or the user has typed into them: ask the user to close one in the side panel, or try again later.',
  open_new_tab: 'Leave them this page, and open another one.',
  use_jpeg: 'Ask for the format "jpeg".',
};

type Content = { type: 'text'; text: string } | { type: 'image'; data: string; mimeType: string };

export interface ToolResult {
  content: Content[];
  isError?: true;
}

/** The text begins with JSON that holds the page handle, by which the pages give the tab to their session. */
export function resultOf(answer: object, args: Record<string, unknown>): ToolResult {
  const { image, snapshot, text, entries, ...facts } = fieldsOf(answer);
  const head = JSON.stringify({ pageHandle: args.pageHandle, ...facts });
  const outline = text ?? fieldsOf(snapshot).text;
  const body = typeof outline === 'string' ? [outlineFrom(outline, Number(args.fromLine) || 1)] : [];
  if (Array.isArray(entries)) body.push(latestEntries(entries));
  const content: Content[] = [{ type: 'text', text: [head, ...body].join('\n') }];
  if (typeof image === 'string') content.push({ type: 'image', data: image, mimeType: String(facts.mimeType) });
  return { content };
}

export function failureOf({ code, message, retryAfterMs, suggestedAction }: BrowserErrorPayload): ToolResult {
  const lines = [
    `${code}: ${message}`,
    ADVICE_OF_ACTION[suggestedAction ?? ''] ?? ADVICE[code],
    retryAfterMs !== undefined && `Retry after ${retryAfterMs} ms at the earliest.`,
  ];
  return { isError: true, content: [{ type: 'text', text: lines.filter(Boolean).join('\n') }] };
}

/** Lines are numbered as the host does it: from the page's first one, and with those that are left out here. */
function outlineFrom(outline: string, firstLine: number): string {
  const all = outline.split('\n');
  const numbers = all.flatMap((_, at) => (isNoRepetition(at, all) ? [at] : []));
  const shown = fitting(numbers.map((at) => all[at] ?? ''));
  const next = numbers[shown.length];
  return [...shown, ...(next === undefined ? [] : [readOnFrom(firstLine + next)])].join('\n');
}

/** A link, button or heading has its text as its name, and once more as its child. */
function isNoRepetition(at: number, lines: string[]): boolean {
  const text = /^ *StaticText (".*")$/.exec(lines[at] ?? '')?.[1];
  const before = lines[at - 1]?.trimStart() ?? '';
  return !text || before.startsWith('StaticText') || !before.includes(text);
}

function latestEntries(entries: unknown[]): string {
  const shown = fitting(entries.map((entry) => JSON.stringify(entry)).reverse()).reverse();
  const omitted = entries.length - shown.length;
  return [...(omitted > 0 ? [`... ${omitted} older entries ...`] : []), ...shown].join('\n') || '(no entries)';
}

/** As many of the first lines as fit, but at least one. */
function fitting(lines: string[]): string[] {
  let bytes = 0;
  return lines.filter((line, at) => {
    bytes += Buffer.byteLength(line) + 1;
    return at === 0 || bytes <= MAX_TEXT_BYTES;
  });
}
