import { resolve } from 'node:path';
import type { CheckTarget } from '../../agent-config/repair/config-check.ts';
import type { ConfigRecovery } from '../../agent-config/repair/config-recovery.ts';
import type { Logger } from '../../core/base/host-logger.ts';
import type { ServerLauncher } from './server-launcher.ts';

type Running = Map<string, Promise<boolean>>;
type Restart = () => Promise<unknown>;

/** Checks and repairs the configuration of a workspace while the server runs. */
export class WorkspaceDiagnosis {
  /** By folder. */
  private readonly diagnoseInFlight: Running = new Map();
  /** By file. A broken global file affects all workspaces, but needs only one question and one restart. */
  private readonly repairInFlight: Running = new Map();

  constructor(
    private readonly launcher: Pick<ServerLauncher, 'checkTarget'>,
    private readonly recovery: Pick<ConfigRecovery, 'diagnoseConfig' | 'autoFixAndContinue'>,
    private readonly log: Logger,
  ) {}

  /**
   * Returns whether something was repaired and `restart` was called. Never rejects.
   * @param asked The user waits for the result, so a question that was refused before is repeated.
   */
  async validateAndAutoFix(folder: string, restart: Restart, asked = false): Promise<boolean> {
    if (!folder) return false;
    const path = resolve(folder);
    return joinOrRun(this.diagnoseInFlight, keyOf(path, asked), () => this.diagnose(path, restart, asked));
  }

  private async diagnose(folder: string, restart: Restart, asked: boolean): Promise<boolean> {
    try {
      const target = await this.launcher.checkTarget(folder);
      if (!target) return false;
      const diagnosis = await this.recovery.diagnoseConfig(target);
      if (!diagnosis.isConfigIssue) return false;
      const key = keyOf(diagnosis.error.filePath, asked);
      return await joinOrRun(this.repairInFlight, key, () => this.repair(target, restart, asked));
    } catch (error) {
      this.log.warn(`[HaldenService] validateAndAutoFixWorkspace failed for ${folder}:`, error);
      return false;
    }
  }

  private async repair(target: CheckTarget, restart: Restart, asked: boolean): Promise<boolean> {
    this.log.warn(`[HaldenService] workspace ${target.workspace} config invalid, running autoFix`);
    const usable = await this.recovery.autoFixAndContinue(target, { unasked: !asked });
    if (usable) await restart();
    return usable;
  }
}

/** A repair that the user waits for does not join one that may stay silent. */
function keyOf(path: string, asked: boolean): string {
  return asked ? `${path} asked` : path;
}

function joinOrRun(running: Running, key: string, run: () => Promise<boolean>): Promise<boolean> {
  const result = running.get(key) ?? run().finally(() => running.delete(key));
  running.set(key, result);
  return result;
}
