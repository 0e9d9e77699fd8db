import type { Logger } from '../../core/base/host-logger.ts';
import type { EnvironmentRefresh } from './environment-refresh.ts';
import type { HaldenService } from './halden-service.ts';
import type { WorkspaceConfiguration } from './workspace-configuration.ts';

type Service = Pick<HaldenService, 'lastWorkspacePath' | 'waitForReady' | 'reloadWorkspaceEngine'>;

/** Applies the setting for the model that reads images to the running agent. */
export class ImageAgentSync {
  private latest: Promise<boolean> = Promise.resolve(true);

  constructor(
    private readonly service: Service,
    private readonly refresh: Pick<EnvironmentRefresh, 'restartOrPutOff'>,
    private readonly configuration: Pick<WorkspaceConfiguration, 'writeAll'>,
    private readonly log: Logger,
  ) {}

  /**
   * Calls run one after another. Returns whether the agent has the setting, or will have it at its start. Never
   * rejects.
   */
  syncImageAgentModelConfig(): Promise<boolean> {
    this.latest = this.latest
      .then(() => this.sync())
      .catch((error: unknown) => {
        this.log.error('[HaldenService] image-agent model config sync failed:', error);
        return false;
      });
    return this.latest;
  }

  private async sync(): Promise<boolean> {
    const path = this.service.lastWorkspacePath;
    if (path && !this.configuration.writeAll(path)) return false;
    if (!(await this.service.waitForReady())) return true;
    try {
      await this.service.reloadWorkspaceEngine();
    } catch (error) {
      this.log.warn('[HaldenService] image-agent config reload failed, restarting zarn:', error);
      if (!(await this.refresh.restartOrPutOff())) return false;
    }
    this.log.info('[HaldenService] image-agent model config synchronized');
    return true;
  }
}
