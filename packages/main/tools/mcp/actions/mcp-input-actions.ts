/*
 * Serves the four actions on an MCP entry's credentials. Each handler resolves its target to a
 * folder and an entry with resolveMcpInputTarget, leaves the work on the values to the credential
 * inputs, and turns a throw into a failed reply through mcpInputsFailure. Saving and clearing
 * change only what is stored and answer that a restart is required; applying performs that
 * restart. These three stop while a session is active, whereas listing does not check.
 */
import type { ActionResult } from '@velmor/shared/action-message';
import type { McpInputTarget } from '@velmor/shared/actions/mcp';
import type { RefusalReason } from '@velmor/shared/refusal-reason';
import type { Logger } from '../../../core/base/host-logger.ts';
import type { ActionDispatcher } from '../../../core/channel/action-dispatcher.ts';
import { Refusal, refused } from '../../../core/channel/action-results.ts';
import { assertNoActiveSessions, type RestartableServer } from '../active-sessions.ts';
import { mcpSourceDir, readMcpEntry, upsertMcpEntry } from '../agent-config-file.ts';
import { isMcpName } from '../entry-values.ts';
import type { McpCredentialInputs } from '../mcp-credential-inputs.ts';
import { ok } from './mcp-results.ts';

interface InputActionNeeds {
  configDir: string;
  inputs: McpCredentialInputs;
  service: RestartableServer;
  log: Logger;
}

const RESTART_REQUIRED = { restartRequired: true } as const;

/** Lists, stores, clears and applies the credentials that an entry refers to. */
export function registerMcpInputActions(actions: ActionDispatcher, needs: InputActionNeeds): void {
  const { configDir, inputs, service, log } = needs;

  // Throws unless the entry exists, so no credentials are read or stored for a name that the
  // configuration lacks. The scope picks the folder: "workspace" gives the workspace's agent
  // folder, anything else gives configDir.
  function resolveMcpInputTarget({ workspacePath, name, scope }: McpInputTarget) {
    if (!workspacePath || !isMcpName(name)) throw new Error('请选择工作区和 MCP 连接');
    const sourceDir = mcpSourceDir(configDir, workspacePath, scope);
    const config = readMcpEntry(sourceDir, name);
    if (!config) throw new Error('此位置没有对应的 MCP 配置');
    return { sourceDir, config };
  }

  /** The user gets one text per action; the cause, which names no value, goes to the log. */
  function mcpInputsFailure(action: string, error: unknown, text: string, reason: RefusalReason): ActionResult<never> {
    // A Refusal goes out as its own answer, unlogged; any other error is hidden behind the
    // action's general text.
    if (error instanceof Refusal) return refused(error);
    log.error(`[${action}] Failed:`, error);
    return { code: -1, data: null, msg: text, reason };
  }

  actions.on('mcp:listInputs', (target) => {
    try {
      const { sourceDir, config } = resolveMcpInputTarget(target);
      return ok(inputs.listMcpInputFields(sourceDir, target.name, config));
    } catch (error) {
      const text = '无法读取连接凭据设置，请检查配置';
      // The failure carries null as data, so the spread is overridden to give callers of this list
      // an array even after a refusal.
      return { ...mcpInputsFailure('mcp:listInputs', error, text, { key: 'mcpInputsNotRead' }), data: [] };
    }
  });

  actions.on('mcp:saveInputs', async ({ values, ...target }) => {
    try {
      await assertNoActiveSessions(service);
      const { sourceDir, config } = resolveMcpInputTarget(target);
      const prepared = inputs.prepareMcpInputs(sourceDir, target.name, config, values);
      // The values are committed before the entry is written. If commit throws, the configuration
      // file is still untouched; if the write throws, the rollback follows and the rethrow makes
      // the whole save fail.
      prepared.commit();
      try {
        upsertMcpEntry(sourceDir, target.name, prepared.config);
      } catch (error) {
        prepared.rollback();
        throw error;
      }
      return ok(RESTART_REQUIRED, '凭据已保存，请应用连接');
    } catch (error) {
      const text = '凭据保存失败，请检查所有必填项及连接配置';
      return mcpInputsFailure('mcp:saveInputs', error, text, { key: 'mcpInputsNotSaved' });
    }
  });

  actions.on('mcp:clearInputs', async (target) => {
    try {
      await assertNoActiveSessions(service);
      inputs.clearMcpInputValues(resolveMcpInputTarget(target).sourceDir, target.name);
      return ok(RESTART_REQUIRED, '本机凭据已清除，请应用以刷新连接');
    } catch (error) {
      return mcpInputsFailure('mcp:clearInputs', error, '清除凭据失败，请重试', { key: 'mcpInputsNotCleared' });
    }
  });

  actions.on('mcp:applyInputs', async (target) => {
    try {
      resolveMcpInputTarget(target);
      // assertNoActiveSessions returns quietly when the server is stopped, so that case needs its
      // own refusal before the restart.
      if (!service.isRunning()) {
        throw new Refusal('凭据已保存，请先启动工作区后再应用', 409, { key: 'mcpInputsNeedServer' });
      }
      await assertNoActiveSessions(service);
      if (!(await service.restartZarnForEnvRefresh())) throw new Error('The agent server did not restart');
      return ok(null, '运行环境已刷新，请连接并验证工具');
    } catch (error) {
      const text = '尚未应用凭据，请确认没有运行中的任务后重试';
      return mcpInputsFailure('mcp:applyInputs', error, text, { key: 'mcpInputsNotApplied' });
    }
  });
}
