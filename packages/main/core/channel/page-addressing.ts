import type { AppPage, ShellWindow, WindowSystem } from '@velmor/desktop-shell';
import type { PageMessages } from '@velmor/shared/actions/host-actions';
import { messageOf } from '../base/error-message.ts';
import type { Logger } from '../base/host-logger.ts';

type MessageName = keyof PageMessages;

/** Sends the host's messages to the pages. A closed page is skipped. */
export class PageAddressing {
  constructor(
    private readonly windows: Pick<WindowSystem, 'all'>,
    /** The current main window, because the user may have closed one and opened another. */
    private readonly mainWindow: () => ShellWindow | null,
    private readonly log: Logger,
  ) {}

  sendToMainWindow<Name extends MessageName>(action: Name, params: PageMessages[Name]): void {
    const window = this.mainWindow();
    if (window && isThere(window)) sendToPage(window.page, action, params);
  }

  /** `onFailure` replaces the usual log line for a window that could not be reached; the others still are. */
  broadcastToWindows<Name extends MessageName>(
    action: Name,
    params: PageMessages[Name],
    onFailure?: (error: unknown) => void,
  ): void {
    this.sendToEach(isThere, action, params, onFailure);
  }

  /** For the frequent events of the agent's sessions: a page that is still loading asks for their state afterwards. */
  broadcastToLiveWindows<Name extends MessageName>(action: Name, params: PageMessages[Name]): void {
    const isWanted = (window: ShellWindow) => isThere(window) && !window.page.isLoading() && window.page.isLive();
    this.sendToEach(isWanted, action, params, (error) =>
      this.log.debug(`[RendererBridge] ${action} skipped: ${messageOf(error)}`),
    );
  }

  private sendToEach<Name extends MessageName>(
    wanted: (window: ShellWindow) => boolean,
    action: Name,
    params: PageMessages[Name],
    onFailure = (error: unknown) => this.log.warn(`[PageAddressing] ${action} not delivered:`, error),
  ): void {
    for (const window of this.windows.all()) {
      try {
        if (wanted(window)) sendToPage(window.page, action, params);
      } catch (error) {
        onFailure(error);
      }
    }
  }
}

export function sendToPage<Name extends MessageName>(page: AppPage, action: Name, params: PageMessages[Name]): void {
  page.send('sendToWeb', { action, params });
}

function isThere(window: ShellWindow): boolean {
  return !window.isDestroyed() && !window.page.isDestroyed();
}
