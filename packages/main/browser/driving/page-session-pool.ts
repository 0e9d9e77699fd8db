import type { PageView } from '@velmor/desktop-shell';
import { BrowserPageSession } from './page-session.ts';
import { isTabOfRuntime } from './tab-key.ts';

/** The page session of each tab, made on first use. */
export class BrowserPageSessionPool {
  private readonly sessions = new Map<string, BrowserPageSession>();

  get(tabKey: string, page: PageView): BrowserPageSession {
    const known = this.sessions.get(tabKey);
    if (known?.isFor(page)) return known;
    known?.invalidate();
    const session = new BrowserPageSession(page, known?.snapshotVersion);
    this.sessions.set(tabKey, session);
    return session;
  }

  /** Detaches the debugger, whose records are not needed now. The agent may still come back to the elements it knows. */
  rest(tabKey: string): void {
    this.sessions.get(tabKey)?.rest();
  }

  invalidate(tabKey: string, detach = true): void {
    this.sessions.get(tabKey)?.invalidate(detach);
    this.sessions.delete(tabKey);
  }

  invalidateRuntime(runtimeId: string): void {
    for (const tabKey of this.sessions.keys()) if (isTabOfRuntime(tabKey, runtimeId)) this.invalidate(tabKey);
  }

  /** @public */
  dispose(): void {
    for (const tabKey of this.sessions.keys()) this.invalidate(tabKey);
  }
}
