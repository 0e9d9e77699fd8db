import { hasActiveSessions } from '../../agent-server/service/active-sessions.ts';
import type { HaldenService } from '../../agent-server/service/halden-service.ts';
import { Refusal } from '../../core/channel/action-results.ts';

export type RestartableServer = Pick<HaldenService, 'isRunning' | 'waitForReady' | 'restartZarnForEnvRefresh'>;

/** New credentials need a restart of the agent server, which would end every run in every workspace. */
export async function assertNoActiveSessions(service: RestartableServer): Promise<void> {
  if (!service.isRunning()) return;
  const server = await service.waitForReady();
  if (!server) throw new Error('The agent server has stopped');
  if (await hasActiveSessions(server)) {
    throw new Refusal('有任务正在执行或等待处理，请结束任务后再配置凭据', 409, { key: 'mcpBusy' });
  }
}
