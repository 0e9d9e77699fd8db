import type { DesktopShell } from '@velmor/desktop-shell';
import { messageOf } from '../base/error-message.ts';
import type { Logger } from '../base/host-logger.ts';

/** Logs the shell's ended child processes and its graphics status, which explain blank windows in a bug report. */
export function logShellEvents(shell: Pick<DesktopShell, 'on' | 'graphicsFeatureStatus'>, log: Logger): void {
  shell.on('child-process-gone', ({ type = '-', reason = '-', exitCode = '-', serviceName, name }) => {
    const service = serviceName || name || '-';
    log.error(
      `[ProcessLifecycle] child-process-gone type=${type} reason=${reason} exitCode=${exitCode} service=${service}`,
    );
  });
  shell.on('graphics-info-updated', () => {
    try {
      log.info(`[ProcessLifecycle] gpu-info-update ${JSON.stringify(shell.graphicsFeatureStatus())}`);
    } catch (error) {
      log.warn(`[ProcessLifecycle] gpu-info-update failed: ${messageOf(error)}`);
    }
  });
}
