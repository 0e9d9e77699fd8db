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
    /**
     * Before a repaired entry is saved: whether the configuration has no entry of that name, or the user gives it up.
     */
    async mayRestore(name: string, present: readonly string[]): Promise<boolean> {
      if (!present.includes(name)) return true;
      return new Promise((resolve) => {
        confirm({
          danger: true,
          title: t('mcp.replaceTitle', { name }),
          description: t('mcp.replaceDescription'),
          confirmText: t('mcp.replace'),
          async onConfirm() {
            resolve(true);
            return true;
          },
          onCancel: () => resolve(false),
        });
      });
    },
    /** After its repaired form was saved. A refusal leaves the row, which the user can still ignore. */
    dropRepaired: (name: string) => dismiss(name).then(reload),
  };
}
