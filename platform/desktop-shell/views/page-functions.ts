import { scriptValue } from '../chromium/page-target.ts';
import type { ProtocolSession } from '../chromium/protocol-client.ts';
import viewPageScript from '../in-page/views/view-page.ts?page-script';

/** The script that calls one function of "in-page/views/view-page.ts", and leaves nothing in the page. */
function pageCall(name: string, ...values: unknown[]): string {
  return `(() => { ${viewPageScript}\nreturn pageScript.${name}(...${JSON.stringify(values)}); })()`;
}

/** The text that such a function answers; null when the page leaves first or spoils the call. */
export function askPage(session: ProtocolSession, name: string, ...values: unknown[]): Promise<string | null> {
  return session
    .send('Runtime.evaluate', { expression: pageCall(name, ...values), awaitPromise: true })
    .then((answer) => String(scriptValue(answer)))
    .catch(() => null);
}
