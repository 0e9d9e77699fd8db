import { useHalden } from '../../../shell/state/halden-context.ts';

/** The selected workspace as the MCP views need it. `client` is null while there is no server or no workspace. */
export function useMcpWorkspace() {
  return useHalden(({ client, selectedWsId, workspaces }) => {
    const workspace = workspaces.find(({ id }) => id === selectedWsId);
    const workspacePath = workspace?.path ?? '';
    return {
      client: selectedWsId ? client : null,
      workspaceId: selectedWsId,
      workspacePath,
      isLocal: workspacePath !== '' && workspace?.workspaceType !== 'remote',
    };
  });
}
