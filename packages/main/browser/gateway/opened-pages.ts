import { fieldsOf } from '@velmor/shared/is-record';
import type { HostEvent } from '../../agent-server/events/event-dispatcher.ts';

const OPEN_TOOL = 'velmor-browser_open';

/** The tab that an agent has just opened, if this event says so. Its result begins with the page handle and the tab. */
export function openedTabIn({ type, properties }: Pick<HostEvent, 'type' | 'properties'>): string | null {
  if (type !== 'message.part.updated') return null;
  const { tool, state } = fieldsOf(properties.part);
  const { status, output } = fieldsOf(state);
  if (tool !== OPEN_TOOL || status !== 'completed') return null;
  return /"tab":\{"id":"([\w-]+)"/.exec(String(output))?.[1] ?? null;
}
