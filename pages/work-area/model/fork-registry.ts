/*
Stores which sessions the user created by forking. The agent server marks them as forks too, except those that an older
version of it has made. Chromium writes local storage some seconds late, so a crash may lose the latest entries.
*/
import { isRecord } from '@velmor/shared/is-record';

const STORAGE_KEY = 'velmor.user-fork-sessions.v1';

/** Session ids by workspace id. */
type ForkRegistry = Record<string, string[]>;

/** The registry in memory, for when local storage refuses writes. */
const forksOfThisPage = new Set<string>();

export function readForkRegistry(): ForkRegistry {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(STORAGE_KEY) ?? '{}');
    if (!isRecord(stored)) return {};
    const entries = Object.entries(stored).map(([workspaceId, ids]) => [workspaceId, sessionIdsOf(ids)] as const);
    return Object.fromEntries(entries.filter(([, ids]) => ids.length > 0));
  } catch {
    return {};
  }
}

export function recordUserFork(workspaceId: string, sessionId: string): void {
  const [workspace, session] = [workspaceId.trim(), sessionId.trim()];
  if (!workspace || !session) return;
  forksOfThisPage.add(keyOf(workspace, session));
  const registry = readForkRegistry();
  registry[workspace] = [...new Set(registry[workspace]).add(session)];
  try {
    localStorage.setItem(STORAGE_KEY, JSON.stringify(registry));
  } catch {
    // The fork is then known until the page is reloaded.
  }
}

export function isUserFork(workspaceId: string, sessionId: string): boolean {
  const [workspace, session] = [workspaceId.trim(), sessionId.trim()];
  if (!workspace || !session) return false;
  return forksOfThisPage.has(keyOf(workspace, session)) || (readForkRegistry()[workspace]?.includes(session) ?? false);
}

/**
 * The first message that a fork from `messageId` leaves out. A fork from an answer includes that answer, so a fork from
 * the last one leaves out nothing.
 */
export function forkPointMessageId(
  messages: readonly { info: { id: string; role: string } }[],
  messageId: string,
): string | undefined {
  const index = messages.findIndex(({ info }) => info.id === messageId);
  return messages[index]?.info.role === 'assistant' ? messages[index + 1]?.info.id : messageId;
}

const keyOf = (workspaceId: string, sessionId: string) => `${workspaceId}\0${sessionId}`;

function sessionIdsOf(value: unknown): string[] {
  return Array.isArray(value) ? value.filter((id) => typeof id === 'string' && id !== '') : [];
}
