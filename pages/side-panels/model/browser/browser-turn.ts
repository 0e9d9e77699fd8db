/* What a session's last turn has done with the browser, read from its messages. */
import { isRecord } from '@velmor/shared/is-record';
import type { SessionMessage, ToolPart } from '../../../session/model/runtime/message-model.ts';
import { parseJsonOrNull } from '../../../shell/agent-server/http-request.ts';

const PAGE_AUTOMATION_TOOLS = new Set([
  ...'click navigate_page fill type_text hover take_screenshot take_snapshot evaluate_script'.split(' '),
  ...'list_pages select_page new_page wait_for fill_form press_key drag'.split(' '),
]);
/** A handle may end in a hyphen, which a word boundary would cut off. */
const PAGE_HANDLE = /\bpg_[\w-]{8,256}(?![\w-])/;

/** A part is never changed in place, and snapshots are too large to be searched again for every streamed token. */
const handlesByPart = new WeakMap<ToolPart, Set<string>>();

function isBrowserToolName(name: string): boolean {
  return name.includes('velmor-browser') || name.includes('control-chrome') || PAGE_AUTOMATION_TOOLS.has(name);
}

export function lastUserMessageId(messages: readonly SessionMessage[]): string | null {
  return messages.findLast(isFromUser)?.info.id || null;
}

export function lastTurnUsedBrowserTool(messages: readonly SessionMessage[]): boolean {
  return lastTurnBrowserCalls(messages).length > 0;
}

/** In the order of their first mention. */
export function lastTurnBrowserPageHandles(messages: readonly SessionMessage[]): string[] {
  return [...new Set(lastTurnBrowserCalls(messages).flatMap((part) => [...handlesOf(part)]))];
}

function lastTurnBrowserCalls(messages: readonly SessionMessage[]): ToolPart[] {
  const prompt = messages.findLastIndex(isFromUser);
  if (prompt < 0) return [];
  return messages
    .slice(prompt + 1)
    .flatMap(({ parts }) => parts)
    .filter((part): part is ToolPart => part.type === 'tool' && isBrowserToolName(part.tool));
}

function handlesOf(part: ToolPart): Set<string> {
  const known = handlesByPart.get(part);
  if (known) return known;
  const handles = new Set<string>();
  collectBrowserPageHandles(part, handles);
  handlesByPart.set(part, handles);
  return handles;
}

function collectBrowserPageHandles(value: unknown, handles: Set<string>): void {
  if (typeof value === 'string') {
    const text = value.trim();
    if (/^[{[]/.test(text)) collectBrowserPageHandles(parseJsonOrNull(text), handles);
    const handle = PAGE_HANDLE.exec(text)?.[0];
    if (handle) handles.add(handle);
  } else if (Array.isArray(value) || isRecord(value)) {
    for (const each of Object.values(value)) collectBrowserPageHandles(each, handles);
  }
}

function isFromUser({ info }: SessionMessage): boolean {
  return info.role === 'user';
}
