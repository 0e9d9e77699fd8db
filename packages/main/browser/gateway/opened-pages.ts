import { fieldsOf } from '@velmor/shared/is-record';

const OPEN_TOOL = 'velmor-browser_open';

/** The page that a session's agent has just opened, if this event says so. */
export function openedPageIn({
  type,
  properties,
}: Record<string, unknown>): { pageHandle: string; sessionId: string } | null {
  if (type !== 'message.part.updated') return null;
  const { tool, state, sessionID } = fieldsOf(fieldsOf(properties).part);
  const { status, output } = fieldsOf(state);
  if (tool !== OPEN_TOOL || status !== 'completed') return null;
  const pageHandle = /"pageHandle":"(pg_\w+)"/.exec(String(output))?.[1];
  return pageHandle ? { pageHandle, sessionId: String(sessionID) } : null;
}
