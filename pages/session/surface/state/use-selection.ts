import { useMemo } from 'react';
import { useHalden, useHaldenStore } from '../../../shell/state/halden-context.ts';
import { isUserFork } from '../../../work-area/model/fork-registry.ts';
import { workspaceFolder } from '../../../work-area/model/workspace.ts';
import { selectionKey } from '../../model/surface/selection-key.ts';

export type Selection = ReturnType<typeof useSelection>;

/** The selected workspace and session, as the session lists know them. */
export function useSelection() {
  const store = useHaldenStore();
  const selected = useHalden((halden) => {
    const { client, selectedWsId: workspaceId, selectedSessionId: sessionId } = halden;
    const workspace = halden.workspaces.find(({ id }) => id === workspaceId);
    const sessions = halden.workspaceGroups.find((group) => group.workspace.id === workspaceId)?.sessions;
    const summary = sessions?.find(({ id }) => id === sessionId);
    return {
      key: selectionKey(halden),
      client,
      workspaceId,
      sessionId,
      preset: workspace?.preset,
      remote: workspace?.workspaceType === 'remote',
      workingDir: summary?.directory?.trim() || workspaceFolder(workspace),
      parentId: summary?.isFork ? null : summary?.parentID?.trim() || null,
    };
  });

  return useMemo(
    () => ({
      ...selected,
      /** A session that the agent started for a part of its task. The user only reads it. */
      readOnlyChild: selected.parentId !== null && !isUserFork(selected.workspaceId, selected.sessionId ?? ''),
      /** Whether the selection is still the same. Check this when work continues after a wait. */
      isCurrent: () => selectionKey(store.getState()) === selected.key,
    }),
    [selected, store],
  );
}
