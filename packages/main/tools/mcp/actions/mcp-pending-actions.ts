/*
 * Gives the client access to pending entries through three actions, each run inside mcpResult so
 * that a throw becomes a failed reply. Listing and removal go through sourcesOf, which widens an
 * unspecified source to both folders. A restore has to settle on a single folder, and without a
 * stated source it consults the workspace's pending list to choose.
 */
import { join } from 'node:path';
import type { McpSource, PendingMcpItem } from '@velmor/shared/actions/mcp';
import { fieldsOf } from '@velmor/shared/is-record';
import { CONFIG_NAME } from '../../../agent-config/files/config-file.ts';
import type { PendingEntryFiles } from '../../../agent-config/repair/pending-config-entries.ts';
import type { Logger } from '../../../core/base/host-logger.ts';
import { firstText } from '../../../core/base/json-texts.ts';
import type { ActionDispatcher } from '../../../core/channel/action-dispatcher.ts';
import { mcpSourceDir } from '../agent-config-file.ts';
import { assertValidMcpConfig } from '../mcp-entry-check.ts';
import { mcpResult, refusal } from './mcp-results.ts';

interface PendingActionNeeds {
  configDir: string;
  pendingEntries: PendingEntryFiles;
  log: Logger;
}

/** Lists, drops and restores the entries that a repair took out of a configuration file. */
export function registerMcpPendingActions(actions: ActionDispatcher, needs: PendingActionNeeds): void {
  const { configDir, pendingEntries, log } = needs;

  function pendingOf(workspacePath: string, source: McpSource): PendingMcpItem[] {
    const entries = pendingEntries.listPendingMcp(mcpSourceDir(configDir, workspacePath, source));
    return Object.entries(entries).map(([name, entry]) => {
      // The two underscore fields describe the removal and are split off, so config holds only the
      // entry's remaining fields.
      const { _error, _removedAt, ...config } = fieldsOf(entry);
      return { name, config, error: firstText(_error), removedAt: firstText(_removedAt), source };
    });
  }

  actions.on('mcp:listPending', ({ workspacePath, scope }) => {
    const list = () => {
      // Thrown inside the callback so that mcpResult answers it, with the empty array as data.
      if (!workspacePath) throw refusal('workspacePath is required');
      return sourcesOf(scope).flatMap((source) => pendingOf(workspacePath, source));
    };
    return mcpResult(log, 'mcp:listPending', list, { data: [] });
  });

  actions.on('mcp:removePending', ({ workspacePath, name, source }) =>
    mcpResult(log, 'mcp:removePending', () => {
      if (!workspacePath || !name) throw refusal('workspacePath 和 name 不能为空');
      for (const each of sourcesOf(source)) {
        pendingEntries.removePendingMcp(mcpSourceDir(configDir, workspacePath, each), name);
      }
      return null;
    }),
  );

  actions.on('mcp:restorePending', ({ workspacePath, name, config, source }) =>
    mcpResult(log, 'mcp:restorePending', () => {
      if (!workspacePath || !name || !config) throw refusal('workspacePath / name / config 不能为空');
      // The config comes from the caller and may differ from the pending one, so it is validated
      // before anything is written.
      assertValidMcpConfig(name, config);
      // A stated source decides alone. Without one, a name pending in the workspace goes back
      // there, even if it is pending globally as well; otherwise the global folder is used.
      const inWorkspace =
        source === 'workspace' ||
        (source !== 'global' && pendingOf(workspacePath, 'workspace').some((item) => item.name === name));
      const dir = mcpSourceDir(configDir, workspacePath, inWorkspace ? 'workspace' : 'global');
      if (!pendingEntries.restorePendingMcp(dir, join(dir, CONFIG_NAME), name, config)) {
        throw refusal('写回 zarn.jsonc 失败');
      }
      return null;
    }),
  );
}

/**
 * Any value other than the two names, undefined included, means both, with global first.
 */
function sourcesOf(wanted: unknown): McpSource[] {
  return wanted === 'global' || wanted === 'workspace' ? [wanted] : ['global', 'workspace'];
}
