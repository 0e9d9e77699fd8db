import { callQuietly } from './quiet-call.ts';

/**
 * Whether a web page says that its user would lose text with it: the one in this tab, one of this session, or without
 * both any page.
 */
export async function holdsUnsentText(where: { tabId?: string; sessionId?: string } = {}): Promise<boolean> {
  return (await callQuietly('browser:holdsUnsentText', where))?.data?.holdsText === true;
}
