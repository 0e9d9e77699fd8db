/*
 * Connects the prompt store of the agent service to three dialogs. The two notices appear only in
 * work mode and when `useTypingPause` lets them through, while the recovery dialog depends on
 * neither. Closing a notice clears only its own field, so the other one stays. The answer to a
 * recovery request goes back through the service.
 */
import { useStore } from 'zustand';
import { confirmLeaveWhileRecording } from '../../classic-chat/dictation/active-recorder.ts';
import { markGotoPendingMcp } from '../../extensions/model/mcp/pending-mcp-jump.ts';
import { dispatchWindowEvent } from '../../shell/base/window-events.ts';
import { sendToHost } from '../../shell/host/page-bridge.ts';
import { useHaldenStore } from '../../shell/state/halden-context.ts';
import { useLayout } from '../../shell/state/layout-state.tsx';
import { workspaceFolder } from '../../work-area/model/workspace.ts';
import { SidebarNavigation } from '../../work-area/sidebar/sidebar-navigation.ts';
import { useAgentService } from './agent-service-provider.tsx';
import { ConfigAutoFixedNotice } from './config-auto-fixed-notice.tsx';
import type { ConfigAutoFixedInfo } from './config-prompts.ts';
import { ConfigRecoveryDialog } from './config-recovery-dialog.tsx';
import { DamagedDatabasesNotice } from './damaged-databases-notice.tsx';
import { useTypingPause } from './typing-pause.ts';

/** What the host asks and reports about broken configurations and data. The notices wait for the work mode. */
export function ConfigPromptDialogs() {
  const { prompts, resolveConfigError } = useAgentService();
  const halden = useHaldenStore();
  const { configRecoveryRequest, autoFixedInfo, damagedDatabases } = useStore(prompts);
  const { appMode } = useLayout();
  // Covers both notices, so one pause releases them together.
  const hasNotice = appMode === 'work' && (autoFixedInfo !== null || damagedDatabases.length > 0);
  const showsNotices = useTypingPause(hasNotice);

  const showRemoved = ({ removedMcps, keptIn, isWorkspace, workspacePath }: ConfigAutoFixedInfo) => {
    // Without MCP servers there is no page to show, so each file that keeps the entries is opened
    // instead. An empty `keptIn` opens nothing.
    if (removedMcps.length === 0) {
      for (const filePath of keptIn) sendToHost('halden:openConfigFile', { filePath });
      return;
    }
    if (isWorkspace) {
      // The repaired workspace is selected before the settings open, so that they open with it as
      // the selection. If it is no longer in the list, the settings open with the current
      // selection.
      const repaired = halden.getState().workspaces.find((each) => workspaceFolder(each) === workspacePath);
      if (repaired) new SidebarNavigation(halden, confirmLeaveWhileRecording).select(repaired.id);
      dispatchWindowEvent('halden:openSettings', { tab: 'mcp' });
      return;
    }
    // Set before the extensions are asked to open, so that the mark is already there when they
    // react.
    markGotoPendingMcp();
    dispatchWindowEvent('halden:openExtensions', { subTab: 'mcp' });
    dispatchWindowEvent('halden:mcp-goto-pending');
  };

  // The key makes React mount a new recovery dialog for each request. Otherwise its memory of an
  // opened file would carry over to the next request.
  return (
    <>
      <ConfigAutoFixedNotice
        info={showsNotices ? autoFixedInfo : null}
        onClose={() => prompts.setState({ autoFixedInfo: null })}
        onView={() => autoFixedInfo && showRemoved(autoFixedInfo)}
      />
      {showsNotices && damagedDatabases.length > 0 && (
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
