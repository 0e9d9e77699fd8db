import { dispatchWindowEvent } from '../../shell/base/window-events.ts';
import { rendererLogger } from '../../shell/host/page-logger.ts';
import type { HaldenStore } from '../../shell/state/halden-context.ts';
import { isDefaultTaskWorkspace, isPresetWorkspace } from '../model/workspace-labels.ts';

/** Changes the selection of the work area, and informs the other parts of the page. */
export class SidebarNavigation {
  constructor(
    private readonly halden: HaldenStore,
    private readonly confirmLeave: () => Promise<boolean>,
  ) {}

  /** Selects another workspace and closes the session. Does nothing if the workspace is already selected. */
  select(workspaceId: string): void {
    const { selectedWsId, setSelectedWsId, setSelectedSessionId } = this.halden.getState();
    if (workspaceId === selectedWsId) return;
    setSelectedSessionId(null);
    setSelectedWsId(workspaceId);
  }

  async selectAndLoad(workspaceId: string): Promise<void> {
    const { selectedWsId, refreshWorkspaceSessions } = this.halden.getState();
    if (workspaceId === selectedWsId) return;
    this.select(workspaceId);
    await refreshWorkspaceSessions(workspaceId);
  }

  async switchWorkspace(workspaceId: string): Promise<boolean> {
    const { selectedWsId, refreshWorkspaceSessions } = this.halden.getState();
    if (workspaceId === selectedWsId) return true;
    if (!(await this.confirmLeave())) return false;

    const started = performance.now();
    rendererLogger.info('[WorkSidebar] workspace switch start', {
      fromWorkspaceId: selectedWsId,
      toWorkspaceId: workspaceId,
    });
    this.select(workspaceId);
    void refreshWorkspaceSessions(workspaceId).then((ok) => {
      const elapsedMs = Math.round(performance.now() - started);
      rendererLogger.info('[WorkSidebar] workspace switch session refresh settled', { workspaceId, ok, elapsedMs });
    });
    return true;
  }

  /** Resolves to false when the user keeps a voice recording running in the open session instead. */
  async closeSession(): Promise<boolean> {
    const { selectedSessionId, setSelectedSessionId } = this.halden.getState();
    // The view for a new task stays under the full pages, and with it a recording.
    if (selectedSessionId === null) return true;
    if (!(await this.confirmLeave())) return false;
    setSelectedSessionId(null);
    return true;
  }

  async openSession(workspaceId: string, sessionId: string): Promise<boolean> {
    const { selectedWsId, selectedSessionId } = this.halden.getState();
    const isShown = workspaceId === selectedWsId && sessionId === selectedSessionId;
    if (!isShown && !(await this.confirmLeave())) return false;
    const loaded = this.selectAndLoad(workspaceId);
    // Select the session together with its workspace. After the wait, it could override a later choice of the user.
    this.halden.getState().setSelectedSessionId(sessionId);
    dispatchWindowEvent('halden:gotoSession', { workspaceId, sessionId });
    await loaded;
    return true;
  }

  /** Whether the selection is still to come: the agent server starts, or its first list of workspaces is on the way. */
  isLoading(): boolean {
    const { status, workspaces } = this.halden.getState();
    return status === 'idle' || status === 'loading' || (status === 'ready' && workspaces.length === 0);
  }

  /**
   * The workspace in which "new task" starts a session. In a preset workspace this is the conversation workspace, if
   * there is one.
   */
  workspaceForNewTask(): string {
    const { workspaces, selectedWsId } = this.halden.getState();
    const inPreset = workspaces.some((workspace) => workspace.id === selectedWsId && isPresetWorkspace(workspace));
    return (inPreset && workspaces.find(isDefaultTaskWorkspace)?.id) || selectedWsId;
  }

  newTask(workspaceId: string): void {
    // Release the focus, because the composer does not take it from a control that was reached by keyboard.
    if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
    this.halden.getState().setSelectedSessionId(null);
    void this.selectAndLoad(workspaceId);
    dispatchWindowEvent('halden:gotoSession');
    dispatchWindowEvent('composer:clearSlashes');
  }

  /** For a workspace that the user has named, to which a text for a new task then moves. */
  newTaskIn(workspaceId: string): void {
    this.newTask(workspaceId);
    dispatchWindowEvent('composer:chooseWorkspace', workspaceId);
  }

  openSettings(workspaceId: string): void {
    this.select(workspaceId);
    dispatchWindowEvent('halden:openSettings', { tab: 'agents' });
  }
}
