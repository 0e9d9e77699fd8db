import type { Logger } from '../../core/base/host-logger.ts';
import type { PageAddressing } from '../../core/channel/page-addressing.ts';
import type { HaldenService } from './halden-service.ts';

const ONE_LOGIN_MS = 500;

export interface LoginRestartNeeds {
  service: Pick<HaldenService, 'restart' | 'isStarting'>;
  pages: Pick<PageAddressing, 'broadcastToWindows'>;
  sessionToken(): string | null;
  /** Resolves to true when a new router key was stored. */
  provisionKey(): Promise<boolean>;
  log: Logger;
}

/** Restarts the agent server after a login, because only a new process gets the account's key and token. */
export class LoginRestart {
  private armed: { token: string; timer: NodeJS.Timeout } | null = null;

  constructor(private readonly needs: LoginRestartNeeds) {}

  /**
   * The reply to the login waits for the key, but not for the restart. Logins in quick succession share one restart.
   */
  async onLoggedIn(): Promise<void> {
    const { service, sessionToken, provisionKey, log } = this.needs;
    const token = sessionToken();
    if (!token) return;
    try {
      if (await provisionKey()) log.info('[HaldenService] plexa-cn key auto-configured on login');
    } catch (error) {
      log.warn('[HaldenService] plexa-cn auto-config failed:', error);
    }
    if (sessionToken() !== token) return;
    clearTimeout(this.armed?.timer);
    this.armed = { token, timer: setTimeout(() => this.restartIfDue(), ONE_LOGIN_MS) };
    // Pages would connect to a server that becomes ready within that time, and lose it again at once.
    if (service.isStarting()) this.restartIfDue();
  }

  /**
   * Restarts the server now if a restart is scheduled. A page that asks for the server must not get the one that is
   * about to end.
   */
  restartIfDue(): void {
    const { armed } = this;
    const { service, pages, sessionToken, log } = this.needs;
    this.armed = null;
    clearTimeout(armed?.timer);
    if (armed?.token !== sessionToken()) return;
    service.restart().then(
      () => pages.broadcastToWindows('haldenProvidersChanged', {}),
      (error) => log.error('[HaldenService] restart on login failed:', error),
    );
  }
}
