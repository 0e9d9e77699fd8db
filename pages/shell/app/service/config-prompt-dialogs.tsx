/*
 * Shows up to three prompts from the agent service's prompt store: repaired configuration, damaged
 * databases and a recovery question. Closing a notice clears its entry in that store, while the
 * answer to the question goes through `resolveConfigError`.
 */
import { useStore } from 'zustand';
import { markGotoPendingMcp } from '../../../extensions/model/mcp/pending-mcp-jump.ts';
import { dispatchWindowEvent } from '../../base/window-events.ts';
import { useLayout } from '../../state/layout-state.tsx';
import { useAgentService } from './agent-service-provider.tsx';
import { ConfigAutoFixedNotice } from './config-auto-fixed-notice.tsx';
import { ConfigRecoveryDialog } from './config-recovery-dialog.tsx';
import { DamagedDatabasesNotice } from './damaged-databases-notice.tsx';

/** What the host asks and reports about broken configurations and data. The notices wait for the work mode. */
export function ConfigPromptDialogs() {
  const { prompts, store, resolveConfigError } = useAgentService();
  const { configRecoveryRequest, autoFixedInfo, damagedDatabases } = useStore(prompts);
  const { appMode } = useLayout();

  const showPendingEntries = () => {
    if (autoFixedInfo?.isWorkspace) {
      // The settings show the selected workspace, and the host also repairs others.
      const { workspaces, selectedWsId, setSelectedWsId, setSelectedSessionId } = store.getState();
      // Without a match the selection stays as it is, and the settings open all the same.
      const repaired = workspaces.find(({ path }) => path === autoFixedInfo.workspacePath);
      if (repaired && repaired.id !== selectedWsId) {
        // The selected session is dropped before the switch to another workspace. If the repaired
        // one is already selected, the session is kept.
        setSelectedSessionId(null);
        setSelectedWsId(repaired.id);
      }
      dispatchWindowEvent('halden:openSettings', { tab: 'mcp' });
      return;
    }
    // The mark comes first, so it is already set when either event is heard.
    markGotoPendingMcp();
    dispatchWindowEvent('halden:openExtensions', { subTab: 'mcp' });
    dispatchWindowEvent('halden:mcp-goto-pending');
  };

  // The recovery question shows in both modes. Its key is the request's id, so the next request
  // starts with a fresh dialog.
  return (
    <>
      <ConfigAutoFixedNotice
        info={appMode === 'work' ? autoFixedInfo : null}
        onClose={() => prompts.setState({ autoFixedInfo: null })}
        onView={showPendingEntries}
      />
      {appMode === 'work' && damagedDatabases.length > 0 && (
        <DamagedDatabasesNotice files={damagedDatabases} onClose={() => prompts.setState({ damagedDatabases: [] })} />
      )}
      <ConfigRecoveryDialog
        key={configRecoveryRequest?.requestId}
        request={configRecoveryRequest}
        onResolve={resolveConfigError}
      />
    </>
  );
}
