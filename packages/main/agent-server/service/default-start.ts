import { setTimeout as sleep } from 'node:timers/promises';
import type { Logger } from '../../core/base/host-logger.ts';
import type { EnvironmentRefresh } from './environment-refresh.ts';
import type { HaldenService } from './halden-service.ts';

const KEY_WAIT_MS = 3000;

export interface DefaultStartNeeds {
  service: Pick<HaldenService, 'prewarmZarn' | 'start' | 'waitForReady'>;
  refresh: Pick<EnvironmentRefresh, 'request'>;
  folder: string;
  /** Resolves to true when a new router key was stored. */
  provisionKey(): Promise<boolean>;
  catalogueRefresh: Promise<unknown>;
  log: Logger;
}

/**
 * Starts the agent server together with the program. A slow cloud delays it by at most three seconds. Never rejects.
 */
export async function startDefaultWorkspaceService(needs: DefaultStartNeeds): Promise<void> {
  const { service, refresh, folder, catalogueRefresh, log } = needs;
  const provisioning = needs.provisionKey().catch((error: unknown) => {
    log.warn('[Main] autoProvisionPlexaKey error:', error);
    return false;
  });
  const fastResult = await Promise.race([provisioning, sleep(KEY_WAIT_MS, null, { ref: false })]);
  await catalogueRefresh;
  if (fastResult === null) log.info('[Main] Plexa auto-provision still pending; skipping Zarn prewarm');
  else await service.prewarmZarn();

  try {
    // A page may have started the server first, without the key.
    const earlier = await service.waitForReady().catch(() => null);
    const { baseUrl } = earlier ?? (await service.start(folder));
    log.info(`[Halden] Service ready at ${baseUrl}`);
    if (fastResult !== null && !earlier) return;
  } catch (error) {
    log.error('[Halden] Failed to start service:', error);
    return;
  }

  const provisioned = await provisioning;
  if (provisioned) log.info('[Main] Plexa API key provisioned after halden start, refreshing Zarn environment');
  const restarted = provisioned && (await (await refresh.request()).restarted);
  log.info(`[Main] Late Plexa provision result: ${restarted ? 'zarn-restarted' : 'unchanged'}`);
}
