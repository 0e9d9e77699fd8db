import type { McpSource, PendingMcpItem } from '@velmor/shared/actions/mcp';
import { useCallback } from 'react';
import { useTranslation } from '../../../shell/base/translation.ts';
import { useWindowEvent } from '../../../shell/base/use-window-event.ts';
import { useConfirm } from '../../../shell/kit/confirm.tsx';
import { dataOf, mcpClient } from '../../model/mcp/mcp-client.ts';
import { useEntryTasks } from './use-entry-tasks.ts';
import { useReloadable } from './use-reloadable.ts';

export type PendingEntries = ReturnType<typeof usePendingEntries>;

/** The entries that a repair took out of the global or the workspace's configuration. */
export function usePendingEntries(workspacePath: string, source: McpSource) {
  const { t } = useTranslation();
  const confirm = useConfirm();
  const load = useCallback(
    async () => (workspacePath && (await mcpClient.listPendingMcpEntries(workspacePath, source)).data) || [],
    [workspacePath, source],
  );
  const { data: items, loading, reload } = useReloadable<PendingMcpItem[]>(load, []);
  const ignoring = useEntryTasks();
  useWindowEvent('halden:mcp-pending-changed', () => void reload());

  const dismiss = (name: string) => mcpClient.dismissPendingMcpEntry({ workspacePath, name, source });
  return {
    items,
    loading,
    isIgnoring: ignoring.runsFor,
    /** Asks first, because the host keeps no other copy of the entry. */
    ignore: (name: string) =>
      confirm({
        danger: true,
        title: t('mcp.ignoreTitle', { name }),
        description: t('mcp.ignoreDescription'),
        confirmText: t('common.ignore'),
        async onConfirm() {
          ignoring.start(name, () => dataOf(dismiss(name), t('mcp.ignoreFailed')).then(reload));
          return true;
        },
      }),
    /** After a save under that name. A refusal leaves the row, which the user can still ignore. */
    async dropRepaired(name: string): Promise<void> {
      if (items.some((item) => item.name === name)) await dismiss(name).then(reload);
    },
  };
}
