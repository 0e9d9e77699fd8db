/*
 * Joins sign-in state, host messages and window events to one store that holds the server
 * connection, the workspaces and their sessions. Once the user is signed in and in work mode,
 * `follow` calls `start`, which fetches the workspaces and then starts the keeper. The keeper or a
 * host announcement leads to `connect`, which stores the client and the status "ready". The
 * subscriber `react` sees each change of the store and from there drives reloads, pending requests
 * and session lists. Every sign-out ends in `disconnect`, which puts the store back to idle and
 * makes older starts void.
 */
import type {
  PendingPermission,
  PendingPermissionEntry,
  PendingQuestion,
  PendingQuestionEntry,
} from '@velmor/shared/actions/activity';
import type { ConfigRecoveryChoice, ServiceConnectionInfo } from '@velmor/shared/actions/halden';
import { NEWER_SESSION_STORE } from '@velmor/shared/database-faults';
import { createStore } from 'zustand';
import { createAgentServerClient } from '../../shell/agent-server/agent-server-client.ts';
import { messageOf } from '../../shell/base/error-message.ts';
import { normalizeWorkspacePath } from '../../shell/base/folder-keys.ts';
import { i18n } from '../../shell/base/translation.ts';
import { onWindowEvent } from '../../shell/base/window-events.ts';
import { eventHub, untypedHub } from '../../shell/host/event-hub.ts';
import { sendToHost } from '../../shell/host/page-bridge.ts';
import { rendererLogger } from '../../shell/host/page-logger.ts';
import { fetchWorkspaceBootstrap } from '../../shell/host/workspace-host-client.ts';
import type { HaldenOperations, HaldenState, HaldenValue } from '../../shell/state/halden-context.ts';
import { workspaceFolder } from '../../work-area/model/workspace.ts';
import { WorkspaceSessions } from '../../work-area/model/workspace-sessions.ts';
import { AgentServiceKeeper } from './agent-service-keeper.ts';
import { NO_CONFIG_PROMPTS } from './config-prompts.ts';
import { configurationPushHandlers, type PushHandlers } from './host-push-handler.ts';
import { PendingRequests } from './pending-requests.ts';
import { IDLE_STATE, type ServiceStore, setterOf } from './service-store.ts';
import { WorkspaceLoader } from './workspace-loading.ts';

/** The page's connection to the agent server for one sign-in after another. Views read `store` through `useHalden`. */
export class AgentService {
  // The operations are added by the constructor, once the objects that serve them exist.
  readonly store: ServiceStore = createStore(() => IDLE_STATE as HaldenValue);
  readonly prompts = createStore(() => NO_CONFIG_PROMPTS);

  /**
   * Field initialisers run from top to bottom, so `store` must stay above the objects that receive
   * it.
   */
  private readonly loader = new WorkspaceLoader(this.store);
  /**
   * What the sessions report is merged into the store, so a change of `workspaceGroups` comes back
   * through `react` to `loadSelectedSessions`.
   */
  private readonly sessions = new WorkspaceSessions((lists) => this.store.setState(lists));
  /**
   * The keeper never writes to the store itself. Its "reconnecting" sets the status "loading",
   * which makes `react` stop the reloads and cancel the pending requests, and makes `start` return
   * at once.
   */
  private readonly keeper = new AgentServiceKeeper({
    connected: (info) => this.connect(info),
    reconnecting: () => this.store.setState({ status: 'loading', errorMsg: '' }),
    failed: (error) => this.fail(error),
  });
  private readonly questions = new PendingRequests<PendingQuestionEntry, PendingQuestion>(
    'questions',
    (entry) => [entry.sessionID, entry.question],
    setterOf(this.store, 'questionBySessionId'),
  );
  /**
   * A request is filed under `displaySessionID` if that is filled, else under its own session:
   * display "b" with session "a" gives "b", no display gives "a".
   */
  private readonly permissions = new PendingRequests<PendingPermissionEntry, PendingPermission>(
    'permissions',
    (entry) => [entry.displaySessionID || entry.sessionID, entry.permission],
    setterOf(this.store, 'permissionBySessionId'),
  );

  /** Sends the requests that wait for a server, if one runs at their address, and else lets them fail. */
  private endPause: (isRunning: boolean) => void = () => undefined;
  /**
   * Gates `start` and all host messages. `disconnect` clears it too, so after an expired session
   * they are ignored until `follow` reports a sign-in again.
   */
  private signedIn = false;
  private inWorkMode = false;
  /**
   * Keeps `follow` from starting again when the user leaves work mode and returns. A failed start
   * does not clear it; only `disconnect` does, so a retry has to come through `startService`.
   */
  private started = false;
  /** Increases at every sign-out, so that a start that was still waiting ignores its result. */
  private generation = 0;
  /**
   * Ids stay here when a list is loaded again, so `initialSessionsLoaded` does not fall back to
   * false during a later refresh.
   */
  private readonly workspacesWithLoadedSessions = new Set<string>();

  constructor() {
    // Set before the subscription, so that this first write does not run `react`.
    this.store.setState(this.operations());
    this.store.subscribe((state, previous) => this.react(state, previous));
  }

  /** Starts the server once per sign-in, at the first moment in work mode. */
  follow({ signedIn, inWorkMode }: { signedIn: boolean; inWorkMode: boolean }): void {
    // Must compare before the next line overwrites the old value. The reset also clears `started`,
    // which lets the next sign-in start the server again.
    if (this.signedIn && !signedIn) this.reset();
    this.signedIn = signedIn;
    this.inWorkMode = inWorkMode;
    if (signedIn && inWorkMode && !this.started) {
      this.started = true;
      void this.start();
    }
    // A change of mode does not touch the store, so `react` does not run for it. This call makes
    // up for the load that was skipped outside work mode.
    this.loadSelectedSessions();
  }

  /** Listens to the host and the window. Returns the function that stops this and all running work. */
  listen(): () => void {
    // One abort removes both DOM listeners. The hub and window events need their own stop
    // functions, collected in `stops`.
    const listening = new AbortController();
    document.addEventListener('visibilitychange', this.sessions.restartStuckRefresh, { signal: listening.signal });
    window.addEventListener('online', this.sessions.restartStuckRefresh, { signal: listening.signal });
    // Kept in a constant because `off` must get the same function as `on`.
    const forgetLastUser = () => this.reset();
    eventHub.on('otherUserSignedIn', forgetLastUser);
    const stops = [
      () => eventHub.off('otherUserSignedIn', forgetLastUser),
      onWindowEvent('session:idle', ({ workspaceId, sessionId }) => {
        if (this.inWorkMode) void this.sessions.refreshSession(workspaceId, sessionId);
      }),
      onWindowEvent('session:list-changed', () => {
        if (this.inWorkMode) void this.sessions.refreshAfterChange(this.store.getState().selectedWsId);
      }),
      ...Object.entries(this.pushHandlers()).map(([name, handle]) => {
        // The table's type ties each handler to its message.
        const hear = (params: unknown) => this.signedIn && handle(params as never);
        // `hear` reads `signedIn` when a message arrives, not when it is registered, so the
        // handlers can stay in place across sign-ins.
        untypedHub.on(name, hear);
        return () => untypedHub.off(name, hear);
      }),
    ];
    return () => {
      listening.abort();
      for (const stop of stops) stop();
      this.reset();
    };
  }

  /**
   * An arrow property, so that it keeps its `this` when a dialog receives it as a plain callback.
   * The prompt disappears with any choice, without waiting for the host.
   */
  readonly resolveConfigError = (requestId: string, choice: ConfigRecoveryChoice): void => {
    if (choice === 'cancel') this.keeper.stopRetrying();
    sendToHost('halden:configErrorResolve', { requestId, choice });
    this.prompts.setState({ configRecoveryRequest: null });
  };

  private operations(): HaldenOperations {
    // A constant rather than a call through `this`, because inside the method
    // `resolvePresetUpgrade` below `this` would not be the service.
    const dismissPresetUpgrade = () => this.store.setState({ presetUpgradeRequest: null, presetUpgradeResult: null });
    return {
      startService: () => this.start(),
      loadWorkspaces: this.loader.load,
      setSelectedWsId: this.loader.select,
      setSelectedSessionId: setterOf(this.store, 'selectedSessionId'),
      setConnectionStateById: setterOf(this.store, 'connectionStateById'),
      refreshWorkspaceSessions: this.sessions.refresh,
      refreshSession: this.sessions.refreshSession,
      expandToFull: this.sessions.expandToFull,
      collapseToPreview: this.sessions.collapseToPreview,
      setQuestionBySessionId: setterOf(this.store, 'questionBySessionId'),
      setPermissionBySessionId: setterOf(this.store, 'permissionBySessionId'),
      dismissPresetUpgrade,
      resolvePresetUpgrade(requestId, choice) {
        sendToHost('halden:presetUpgradeResolve', { requestId, choice });
        // After "upgrade" the prompt stays, to show the progress and then the result.
        if (choice !== 'upgrade') dismissPresetUpgrade();
      },
    };
  }

  private pushHandlers(): PushHandlers {
    return {
      'auth:loggedOut': () => this.reset(),
      'auth:sessionExpired': () => {
        // Forms of the selected workspace are only hidden until the same user signs in again.
        const { workspaces, selectedWsId, selectedSessionId } = this.store.getState();
        // Only paused, where `reset` would reset the loader. The three kept values are read first,
        // since `disconnect` overwrites the store and then lays them over the idle state.
        this.loader.pause();
        this.disconnect({ workspaces, selectedWsId, selectedSessionId });
      },
      haldenServiceReplacing: () => this.pauseRequests(),
      haldenServiceLost: () => {
        this.pauseRequests();
        this.keeper.serverLost();
      },
      haldenServiceUpdated: (info) => {
        // Read before `connect` changes the store. If `connect` changes the status or the client,
        // `react` starts the reloads; the check below covers the case in which neither changed.
        const before = this.store.getState();
        this.keeper.serverAnnounced();
        this.connect(info);
        rendererLogger.info('[HaldenContext] Service info refreshed from broadcast');
        // The same server with another active workspace. The list may still have changed.
        if (before.status === 'ready' && before.client === this.store.getState().client) this.loader.startReloads();
      },
      workspaceSessionsListChanged: ({ directory }) => this.refreshSessionsIn(directory),
      workspacePendingQuestionChanged: ({ sessionID, question }) => this.questions.set(sessionID, question),
      workspacePendingPermissionChanged: ({ sessionID, permission }) => this.permissions.set(sessionID, permission),
      ...configurationPushHandlers(this.store, this.prompts),
    };
  }

  private async start(): Promise<void> {
    // The status "loading" serves as a lock: it is set before the first `await`, so a second call
    // in the meantime returns here.
    if (!this.signedIn || this.store.getState().status === 'loading') return;
    // A start in generation 3 that is overtaken by a sign-out finds 4 after its `await` and drops
    // its result, or its error, instead of writing into the idle state.
    const { generation } = this;
    this.store.setState({ status: 'loading', errorMsg: '' });
    try {
      const { workspaces, selectedId } = await fetchWorkspaceBootstrap();
      if (generation !== this.generation) return;
      this.loader.rememberHostSelection(selectedId);
      // Without a workspace the keeper is not started.
      if (workspaces.length === 0) this.loader.showNone();
      else await this.keeper.start();
    } catch (error) {
      if (generation === this.generation) this.fail(error);
    }
  }

  /**
   * An absent URL or token keeps the known value, while an empty token clears it: with "a" known,
   * undefined gives "a" and an empty string gives null.
   */
  private connect(info: ServiceConnectionInfo): void {
    const known = this.store.getState();
    const connection = {
      baseUrl: info.baseUrl || known.baseUrl,
      token: (info.token ?? known.token) || null,
      hostToken: (info.hostToken ?? known.hostToken) || null,
    };
    const same =
      connection.baseUrl === known.baseUrl &&
      connection.token === known.token &&
      connection.hostToken === known.hostToken;
    // An unchanged connection keeps the same client object, as `react` compares by identity and
    // would otherwise start the reloads anew.
    const client = same ? known.client : createAgentServerClient(connection, known.client);
    // If the new client has taken over the token holder of the old one, the requests waiting on it
    // go on; otherwise they fail.
    if (!same) this.endPause(client?.tokens === known.client?.tokens);
    this.store.setState({ ...connection, client, status: 'ready', errorMsg: '' });
  }

  /** Requests wait from now on until a server is announced. */
  private pauseRequests(): void {
    const tokens = this.store.getState().client?.tokens;
    // A second call, such as "lost" after "replacing", must keep the first promise. A new one
    // would replace `endPause`, and nothing could settle the requests already waiting.
    if (!tokens || tokens.renewal) return;
    tokens.renewal = new Promise((resolve, reject) => {
      // The same error as that of a server that cannot be reached.
      this.endPause = (isRunning) => (isRunning ? resolve() : reject(new Error('Failed to fetch')));
    });
    // Without this, a rejection that no request waits for would be reported as unhandled. Requests
    // that do wait on the promise still get the error.
    tokens.renewal.catch(() => undefined);
  }

  private fail(error: unknown): void {
    // Has no effect when nothing waits, as a settled promise ignores further calls.
    this.endPause(false);
    const reason = messageOf(error);
    rendererLogger.error('[HaldenContext] Failed to start service:', reason);
    // A reason that contains this marker gets its own translated text. Other reasons are shown as
    // they are, and an empty one becomes the general start failure.
    const newer = reason.includes(NEWER_SESSION_STORE);
    const errorMsg = newer ? i18n.t('configRecovery.newerSessions') : reason || i18n.t('halden.startFailed');
    this.store.setState({ status: 'error', errorMsg });
  }

  private reset(): void {
    this.loader.reset();
    this.disconnect();
  }

  private disconnect(kept: Partial<HaldenState> = {}): void {
    this.endPause(false);
    this.generation++;
    this.signedIn = false;
    this.started = false;
    this.keeper.stop();
    this.workspacesWithLoadedSessions.clear();
    this.prompts.setState(NO_CONFIG_PROMPTS);
    // Comes last because the store calls `react` synchronously, which must already see the cleared
    // fields. The write merges, so the operations stay in the store.
    this.store.setState({ ...IDLE_STATE, ...kept });
  }

  /** Runs after every change of the state, also after its own changes. */
  private react(state: HaldenState, previous: HaldenState): void {
    // Compares by identity, so an array that is rebuilt with equal content counts as changed.
    const changed = (...keys: (keyof HaldenState)[]) => keys.some((key) => state[key] !== previous[key]);
    const { status, client, workspaces, selectedWsId } = state;
    const ready = status === 'ready';

    if (changed('status', 'client')) {
      if (ready) this.loader.startReloads();
      else this.loader.stopReloads();
    }
    for (const requests of [this.questions, this.permissions]) {
      if (!ready) requests.cancel();
      // Seeding happens only on becoming ready. A later switch from workspace "a" to "b" makes
      // just the refresh below, for the folder of "b".
      if (ready && changed('status')) void requests.seed();
      if (ready && changed('status', 'selectedWsId', 'workspaces')) {
        void requests.refresh(workspaceFolder(workspaces.find(({ id }) => id === selectedWsId)));
      }
    }
    // The sessions must have the new client before the next line may ask them for a refresh.
    if (changed('client', 'workspaces', 'selectedWsId')) this.sessions.update({ client, workspaces, selectedWsId });
    if (changed('client', 'selectedWsId', 'workspaceGroups')) this.loadSelectedSessions();
  }

  /**
   * Reads the store afresh, since `react` may have written to it before this call. Once "w1" was
   * ready, it counts as loaded even while it loads again; a switch to "w2", not yet loaded, gives
   * false.
   */
  private loadSelectedSessions(): void {
    const { workspaceGroups, selectedWsId } = this.store.getState();
    const status = workspaceGroups.find(({ workspace }) => workspace.id === selectedWsId)?.status;
    if (status === 'ready') this.workspacesWithLoadedSessions.add(selectedWsId);
    setterOf(this.store, 'initialSessionsLoaded')(this.workspacesWithLoadedSessions.has(selectedWsId));
    if (this.inWorkMode && (status === 'idle' || status === 'error')) void this.sessions.refresh(selectedWsId);
  }

  /** A folder of no known workspace may be a worktree of any of them. */
  private refreshSessionsIn(directory: string): void {
    if (!directory) return;
    // Both sides pass through the same key, so "/Work/App" and "/work/app" match. If both are
    // workspaces, both are refreshed: one refresh too many rather than a stale list.
    const keyOf = (folder: string) => normalizeWorkspacePath(folder).toLowerCase();
    const { workspaces } = this.store.getState();
    // On Linux two workspaces may differ only in case.
    const matches = workspaces.filter((workspace) => keyOf(workspaceFolder(workspace)) === keyOf(directory));
    for (const { id } of matches.length > 0 ? matches : workspaces) void this.sessions.refreshAfterChange(id);
  }
}
