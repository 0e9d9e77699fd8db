import { callQuietly } from './quiet-call.ts';

/**
 * Whether a web page holds something that the user or the agent has written and it has not sent yet: in this tab, in the
 * tabs of this session, or without both in any tab.
 */
export async function holdsUnsentText(where: { tabId?: string; sessionId?: string } = {}): Promise<boolean> {
  return (await callQuietly('browser:holdsUnsentText', where))?.data?.holdsText === true;
}

/** Whether this tab's page holds a text that is gone when the user leaves it and comes back. */
export async function holdsUnrestorableText(tabId: string): Promise<boolean> {
  return (await callQuietly('browser:holdsUnrestorableText', { tabId }))?.data?.holdsText === true;
}
