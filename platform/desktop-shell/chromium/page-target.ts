import { setTimeout as pause } from 'node:timers/promises';
import type { Protocol } from 'devtools-protocol';
import type { Unsubscribe, WindowSystem } from '../shell.ts';
import type {
  CommandName,
  CommandParameters,
  CommandResult,
  ProtocolClient,
  ProtocolSession,
} from './protocol-client.ts';

export type ThemeSource = Parameters<WindowSystem['setThemeSource']>[0];

const BETWEEN_DOCUMENTS = 'Not attached to an active page';
const RETRY_PAUSE_MS = 5;
const MAX_RETRIES = 400;

/** A page of a browser, with the session through which the shell steers it. */
export class PageTarget {
  constructor(
    readonly client: ProtocolClient,
    /** This is also the id of the page's main frame. */
    readonly id: string,
    readonly session: ProtocolSession,
  ) {}

  /** Needs `Target.setDiscoverTargets` on the browser. Ends with the page. */
  onCrash(listener: (crash: { reason: string; exitCode: number }) => void): void {
    this.whileAlive(
      this.client.browser.on('Target.targetCrashed', ({ targetId, status, errorCode }) => {
        if (targetId === this.id)
          listener({ reason: status === 'normal' ? 'clean-exit' : status, exitCode: errorCode });
      }),
    );
  }

  /** Calls the listener for each new document of the page itself, and not of its frames. */
  onDocument(listener: (document: Protocol.Page.Frame) => void): void {
    this.session.on('Page.frameNavigated', ({ frame }) => frame.id === this.id && listener(frame));
  }

  /** For commands about the history, which the browser refuses in the moment between two documents. */
  async sendBetweenDocuments<Name extends CommandName>(
    method: Name,
    ...params: CommandParameters<Name>
  ): Promise<CommandResult<Name>> {
    for (let retries = 0; ; retries += 1) {
      try {
        return await this.session.send(method, ...params);
      } catch (error) {
        if (retries === MAX_RETRIES || !String(error).includes(BETWEEN_DOCUMENTS)) throw error;
      }
      await pause(RETRY_PAUSE_MS);
    }
  }

  /** The same, where a failure only says that the page has gone. */
  postBetweenDocuments<Name extends CommandName>(method: Name, ...params: CommandParameters<Name>): void {
    this.sendBetweenDocuments(method, ...params).catch(() => undefined);
  }

  setTheme(theme: ThemeSource): void {
    const features = [{ name: 'prefers-color-scheme', value: theme === 'system' ? '' : theme }];
    this.session.post('Emulation.setEmulatedMedia', { features });
  }

  /** Sets the colour behind the page, as "#rrggbb". */
  setBackground(colour: string): void {
    const [r = 0, g = 0, b = 0] = Buffer.from(colour.slice(1), 'hex');
    this.session.post('Emulation.setDefaultBackgroundColorOverride', { color: { r, g, b } });
  }

  cancelDownload(guid: string): void {
    const { browser } = this.client;
    // Downloads belong to the page's partition, and cannot be found without it.
    const partition = browser.send('Target.getTargetInfo', { targetId: this.id });
    partition.then(
      ({ targetInfo: { browserContextId } }) => browser.post('Browser.cancelDownload', { guid, browserContextId }),
      () => undefined,
    );
  }

  /** Closes the page without asking it. */
  close(): void {
    this.client.browser.post('Target.closeTarget', { targetId: this.id });
  }

  whileAlive(unsubscribe: Unsubscribe): void {
    this.session.onEnd(unsubscribe);
  }
}

export function addressOf(frame: Protocol.Page.Frame): string {
  return frame.unreachableUrl ?? frame.url + (frame.urlFragment ?? '');
}

/** The value of a script that ran in a page; throws what the script threw. */
export function scriptValue({ result, exceptionDetails }: Protocol.Runtime.EvaluateResponse): unknown {
  if (!exceptionDetails) return result.value;
  const { exception, text } = exceptionDetails;
  // The description of an error is its message and then its stack.
  throw new Error(exception?.description?.split(/\n\s+at /)[0] ?? String(exception?.value ?? text));
}
