import type { Logger } from '../../core/base/host-logger.ts';
import type { PageAddressing } from '../../core/channel/page-addressing.ts';
import type { EnvironmentRefresh } from './environment-refresh.ts';
import type { HaldenService } from './halden-service.ts';
import type { LifecycleListener } from './service-bus.ts';

const ONE_LOGIN_MS = 500;

export interface LoginRestartNeeds {
  service: Pick<HaldenService, 'restart' | 'isStarting'>;
  refresh: Pick<EnvironmentRefresh, 'mustWait' | 'request'>;
  pages: Pick<PageAddressing, 'broadcastToWindows'>;
  sessionToken(): string | null;
  /** The phone number of the signed-in user. */
  account(): string | null;
  /** Resolves to true when a new router key was stored. */
  provisionKey(): Promise<boolean>;
  /** Shares again what was shared before the session ended. A restart does it by itself. */
  restoreSharing(): Promise<void>;
  log: Logger;
}

/**
 * Restarts the agent server after a login, because only a new process gets the account's key and token. When the cloud
 * has ended the session, runs go on, and a login of the same user must not end them: the restart then waits for them.
 */
export class LoginRestart implements LifecycleListener {
  private armed: { token: string; timer: NodeJS.Timeout } | null = null;
  private deciding: Promise<void> | null = null;
  /** Whose work the server does. Null when nobody has signed in since it started. */
  private servedAccount: string | null = null;

  constructor(private readonly needs: LoginRestartNeeds) {}

  onStart(): void {
    this.servedAccount = this.needs.account();
  }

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
    this.armed = { token, timer: setTimeout(() => void this.restartIfDue(), ONE_LOGIN_MS) };
    // Pages would connect to a server that becomes ready within that time, and lose it again at once.
    if (service.isStarting()) void this.restartIfDue();
  }

  /**
   * Restarts the server now if a restart is scheduled. A page that asks for the server must not get the one that is
   * about to end. Resolves when the restart has begun or was put off. Never rejects.
   */
  restartIfDue(): Promise<void> {
    // One after another: another login may have come while the first was decided.
    const decided = this.deciding !== null ? this.deciding.then(() => this.decide()) : this.decide();
    this.deciding = decided;
    return decided.finally(() => {
      if (this.deciding === decided) this.deciding = null;
    });
  }

  private async decide(): Promise<void> {
    const { armed } = this;
    const { service, refresh, pages, sessionToken, account, restoreSharing, log } = this.needs;
    this.armed = null;
    clearTimeout(armed?.timer);
    const isDue = () => armed !== null && armed.token === sessionToken();
    if (!isDue()) return;
    const announce = () => pages.broadcastToWindows('haldenProvidersChanged', {});

    const isSameUser = this.servedAccount === null || this.servedAccount === account();
    if (isSameUser && !service.isStarting() && (await refresh.mustWait())) {
      this.servedAccount = account();
      const { restarted } = await refresh.request();
      void restarted.then(announce);
      restoreSharing().catch((error) => log.warn('[HaldenService] Sharing was not restored after the login:', error));
    } else if (isDue()) {
      service.restart().then(announce, (error) => log.error('[HaldenService] restart on login failed:', error));
    }
  }
}
