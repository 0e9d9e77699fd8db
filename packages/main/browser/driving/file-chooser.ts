import { setTimeout as sleep } from 'node:timers/promises';
import type { DebuggerChannel } from '@velmor/desktop-shell';
import { fieldsOf } from '@velmor/shared/is-record';
import { raceWithAbort } from './abort-race.ts';
import { abortedError } from './automation-errors.ts';
import type { DebuggerLink } from './debugger-link.ts';

/** Some pages open the chooser only after a request or an animation. */
const OPENING_TIMEOUT_MS = 3000;

/** Gives the node id of the file field whose chooser a press opens; null when none opens. The chooser is not shown. */
export async function fieldOfFileChooser(
  channel: DebuggerChannel,
  link: DebuggerLink,
  signal: AbortSignal,
  press: () => Promise<unknown>,
): Promise<number | null> {
  const timer = new AbortController();
  let unsubscribe = () => {};
  const opened = new Promise<number>((resolve) => {
    unsubscribe = channel.on('message', ({ method, params }) => {
      if (method === 'Page.fileChooserOpened') resolve(Number(fieldsOf(params).backendNodeId));
    });
  });
  const intercept = (enabled: boolean) => link.send('Page.setInterceptFileChooserDialog', { enabled }, signal);
  try {
    await link.send('Page.enable', {}, signal);
    await intercept(true);
    await press();
    const opening = Promise.race([opened, sleep(OPENING_TIMEOUT_MS, null, { signal: timer.signal })]);
    return await raceWithAbort(opening, signal, () => abortedError('Upload'));
  } finally {
    unsubscribe();
    timer.abort();
    // A closed link has taken both settings with it.
    if (!link.closed && !signal.aborted) {
      await intercept(false);
      await link.send('Page.disable', {}, signal);
    }
  }
}
