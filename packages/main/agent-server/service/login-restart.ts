import type { Logger } from '../../core/base/host-logger.ts';
import type { PageAddressing } from '../../core/channel/page-addressing.ts';
import type { HaldenService } from './halden-service.ts';

const ONE_LOGIN_MS = 500;

export interface LoginRestartNeeds {
  service: Pick<HaldenService, 'restart'>;
  pages: Pick<PageAddressing, 'broadcastToWindows'>;
  sessionToken(): string | null;
  /** Resolves to true when it has stored a new router key. */
  provisionKey(): Promise<boolean>;
  log: Logger;
}

/** After a login the agent needs the account's key and token, which only a new server process can get. */
export class LoginRestart {
  private armed: { token: string; timer: NodeJS.Timeout } | null = null;

  constructor(private readonly needs: LoginRestartNeeds) {}

  /** The login's answer waits for this, so for the key but not for the restart. Logins close together share one. */
  async onLoggedIn(): Promise<void> {
    const { sessionToken, provisionKey, log } = this.needs;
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
  }

  /** Also for a page that asks for the server meanwhile: it must not get one without a key that is about to end. */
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
