import type { Protocol } from 'devtools-protocol';
import type { Unsubscribe, WindowSystem } from '../shell.ts';
import type { ProtocolClient, ProtocolSession } from './protocol-client.ts';

export type ThemeSource = Parameters<WindowSystem['setThemeSource']>[0];

/** A page of a browser, with the session through which the shell steers it. */
export class PageTarget {
  constructor(
    readonly client: ProtocolClient,
    /** Also the id of the page's main frame. */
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

  setTheme(theme: ThemeSource): void {
    const features = [{ name: 'prefers-color-scheme', value: theme === 'system' ? '' : theme }];
    this.session.post('Emulation.setEmulatedMedia', { features });
  }

  /** What shows where the page paints nothing; `colour` is "#rrggbb". */
  setBackground(colour: string): void {
    const [r = 0, g = 0, b = 0] = Buffer.from(colour.slice(1), 'hex');
    this.session.post('Emulation.setDefaultBackgroundColorOverride', { color: { r, g, b } });
  }

  /** Without a question to the page. */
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
