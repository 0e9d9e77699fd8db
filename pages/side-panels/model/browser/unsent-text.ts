import { callQuietly } from './quiet-call.ts';

/**
 * Whether a web page holds something that the user or the agent has written and it has not sent yet: in this tab, in the
 * tabs of this session, or without both in any tab.
 */
export async function holdsUnsentText(where: { tabId?: string; sessionId?: string } = {}): Promise<boolean> {
  return (await callQuietly('browser:holdsUnsentText', where))?.data?.holdsText === true;
}

/** Whether anything was entered into this tab's page since the user has come to it. "Back" restores plain fields. */
export async function holdsNewInput(tabId: string): Promise<boolean> {
  return (await callQuietly('browser:holdsNewInput', { tabId }))?.data?.holdsInput === true;
}
