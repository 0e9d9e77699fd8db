import { callQuietly } from './quiet-call.ts';

/**
 * Whether a web page holds something that the user or the agent has written and it has not sent yet: in this tab, in the
 * tabs of this session, or without both in any tab.
 */
export async function holdsUnsentText(where: { tabId?: string; sessionId?: string } = {}): Promise<boolean> {
  return (await callQuietly('browser:holdsUnsentText', where))?.data?.holdsText === true;
}

/** Whether the user has written more into this tab's page than a search, which nobody misses after "back". */
export async function holdsFormText(tabId: string): Promise<boolean> {
  return (await callQuietly('browser:holdsFormText', { tabId }))?.data?.holdsText === true;
}
