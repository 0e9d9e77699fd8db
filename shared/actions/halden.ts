import type { PlainRequest, Request, Send } from './action.ts';
import type { McpInputTarget } from './mcp.ts';
import type { ListedWorkspace, PermissionMode } from './workspace.ts';

/** What a page needs to talk to the agent server itself. */
export interface ServiceConnectionInfo {
  baseUrl: string;
  port: number;
  /** The bearer token of every call; new with every server process. */
  token: string;
  /** For the header "X-Halden-Host-Token" of the managing calls; new with every server process. */
  hostToken: string;
  /** The active workspace, or "" while none is known. */
  workspaceId: string;
  /** Where the active workspace's routes begin; `baseUrl` while none is known. */
  workspaceUrl: string;
}

/** The running agent server as the host knows it. */
export interface ServiceInfo extends ServiceConnectionInfo {
  running: true;
  pid: number | null;
}

/** An invalid agent configuration that keeps the server from starting, and waits for the user's choice. */
export interface ConfigRecoveryRequest {
  requestId: string;
  workspacePath: string;
  attempt: number;
  maxAttempts: number;
  filePath: string;
  /** The global file rather than the workspace's. */
  isGlobal: boolean;
  isSyntaxError: boolean;
  /** The path of keys to the first invalid field. */
  fieldPath: string[] | null;
  fieldPaths?: string[][];
  /** Whether removing just the bad fields is offered. */
  canSurgical: boolean;
  message: string;
}

export type ConfigRecoveryChoice = 'surgical' | 'retry' | 'full-reset' | 'cancel';

/** An entry that was taken out of a configuration file. `path` is its keys joined with dots. */
export interface RemovedConfigEntry {
  name: string;
  path: string;
  message: string;
}

/** One change of a surgical fix. */
interface ConfigChange {
  /** "tightened": a permission rule that could not be read was replaced by "ask" or "deny". */
  kind: 'deleted' | 'tightened' | 'reset-to-template';
  path: string;
}

/** The result of the user's choice for the file. */
export type ConfigRecoveredAction =
  | { kind: 'surgical'; file: string; detail: ConfigChange[] }
  | { kind: 'full-reset'; file: string; detail: 'reset-success' };

export interface PresetUpgradeRequest {
  requestId: string;
  workspaceId: string;
  workspaceName: string;
  preset: string;
  currentVersion: string;
  targetVersion: string;
  /** Paths relative to the workspace's agent folder. */
  toAdd: string[];
  toUpdate: string[];
  preserved: string[];
}

export type PresetUpgradeChoice = 'upgrade' | 'skip' | 'later';

export interface PresetUpgradeResult {
  requestId: string;
  workspaceId: string;
  status: 'success' | 'failed' | 'reload-failed';
}

/** An address under which phones on the same network reach a shared workspace. */
export interface LanEndpoint {
  ip: string;
  port: number;
}

export interface ConnectedDevice {
  deviceId: string;
  deviceName?: string;
  /** Both times are ISO-8601 texts. */
  connectedAt: string;
  lastActiveAt: string;
}

/** The HTTP proxy through which phones work with one workspace. */
export interface MobileProxyInfo {
  running: true;
  port: number;
  /** The phones' one credential. It exists in memory only, and changes with every start of the proxy. */
  mobileToken: string;
  workspaceId: string;
  workspaceName: string;
  /** Empty on a machine without a network. */
  endpoints: LanEndpoint[];
  /** Whether the proxy has an agent server behind it. */
  zarnConnected: boolean;
  /** The event streams that are open. */
  connectedClients: number;
  connectedDevices: ConnectedDevice[];
}

export interface WorkspaceProxyState {
  workspaceId: string;
  name: string;
  proxyInfo: MobileProxyInfo | null;
}

/** How far a workspace is reachable through the cloud's relay. */
export interface RemoteAccessStatus {
  enabled: boolean;
  status: 'idle' | 'registering' | 'connecting' | 'connected' | 'reconnecting' | 'error';
  connectedDevices: number;
  /** As the cloud service lists them. */
  connectedDeviceList: unknown[];
  lastError: string | null;
}

type OfWorkspace = { workspaceId: string };
type OfSession = OfWorkspace & { sessionId: string };
type Nothing = Record<string, never>;

export interface HaldenActions {
  'halden:start': Request<{ workspacePath: string; port?: number }, ServiceInfo>;
  'halden:stop': Request;
  'halden:getInfo': Request<undefined, ServiceInfo>;
  /** Without a path: the server that runs or is on its way, else a new one on the first workspace. */
  'halden:ensureStarted': Request<{ workspacePath?: string } | undefined, ServiceConnectionInfo>;
  /** `info` is null when the server was never started. */
  'halden:restartEngine': PlainRequest<
    undefined,
    { ok: true; info: ServiceInfo | null } | { ok: false; error: string }
  >;

  /** Whether a changed key still waits for the end of the running tasks. */
  'halden:isKeyChangePostponed': Request<undefined, { postponed: boolean }>;
  /** Applies it at once. Asks the user first, because this ends the tasks. */
  'halden:applyKeyChange': Request;

  'halden:getPermissionMode': Request<OfWorkspace, { permissionMode: PermissionMode }>;
  'halden:updatePermissionMode': Request<OfWorkspace & { mode: PermissionMode }, { permissionMode: PermissionMode }>;

  /** 409 when the workspace has five pins already. */
  'halden:pinSession': Request<OfSession & { title: string; timeUpdated: number }, { workspaces: ListedWorkspace[] }>;
  'halden:unpinSession': Request<OfSession, { workspaces: ListedWorkspace[] }>;
  'halden:patchPinnedSnapshot': Request<OfSession & { title?: string; timeUpdated?: number }>;

  /** The display stays awake until every call of the first has had its call of the second. */
  'halden:preventDisplaySleep': Request<undefined, { refCount: number }>;
  'halden:allowDisplaySleep': Request<undefined, { refCount: number }>;

  /** The name under which phones see this machine. */
  'halden:getDesktopName': Request<undefined, string>;
  'halden:setDesktopName': Request<{ name: string }>;
  'halden:openConfigFile': Send<{ filePath: string }>;
  /** Does nothing: the agent server has no window. */
  'halden:closeWindow': Request;

  // Sharing a workspace with a phone: through the proxy on the local network, and through the cloud's relay.
  'halden:getWorkspacesWithProxy': Request<undefined, WorkspaceProxyState[]>;
  'halden:enableMobileProxy': Request<OfWorkspace, MobileProxyInfo>;
  /** Ends remote access too. */
  'halden:disableMobileProxy': Request<OfWorkspace>;
  /** Null while the workspace has no proxy. */
  'halden:getMobileProxyInfo': Request<OfWorkspace, MobileProxyInfo | null>;
  'halden:regenerateMobileToken': Request<OfWorkspace, { mobileToken: string }>;
  'halden:enableRemoteAccess': Request<OfWorkspace, RemoteAccessStatus>;
  'halden:disableRemoteAccess': Request<OfWorkspace>;
  'halden:getRemoteAccessStatus': Request<OfWorkspace, RemoteAccessStatus>;
  /** Disconnects every phone and gives the workspace a new token. */
  'halden:revokeRemoteSessions': Request<OfWorkspace>;

  // Repairing the agent's configuration, and upgrading presets.
  /** `asked`: the user waits for the result, so a question that was refused before is repeated. */
  'halden:diagnoseWorkspace': Request<{ workspacePath: string; asked?: boolean }, { wasFixed: boolean }>;
  'halden:configErrorResolve': Send<{ requestId: string; choice: ConfigRecoveryChoice }>;
  'halden:presetUpgradeResolve': Send<{ requestId: string; choice: PresetUpgradeChoice }>;
  'halden:presetUpgradeRetry': Send<OfWorkspace>;

  // Authorising remote MCP servers.
  'halden:mcpAuthorize': Request<McpInputTarget>;
  'halden:mcpAuthorizeCancel': Request<Omit<McpInputTarget, 'scope'>>;
  'halden:mcpRevoke': Request<McpInputTarget, { revoked: boolean }>;
}

export interface HaldenMessages {
  /** After every start, every replacement of the server's process and every change of the active workspace. */
  haldenServiceUpdated: ServiceConnectionInfo;
  /** The server's process is about to be replaced. "haldenServiceUpdated" or "haldenServiceLost" follows. */
  haldenServiceReplacing: Record<string, never>;
  /**
   * The server that the pages were told of has died, or a restart has not brought it back. The host starts none by
   * itself: a page that wants one asks for "halden:ensureStarted". Sent once for each server, and never after a stop.
   */
  haldenServiceLost: Nothing;
  /** After the restart that follows a login, and when a phone has chosen another model. */
  haldenProvidersChanged: { source?: 'mobile' };
  /**
   * The server has restarted with new keys. Or it will do so when no session is active any more, because the restart
   * would end its run.
   */
  haldenEvent: { type: 'zarnRestarted' | 'zarnRestartPostponed' };

  /** After a start of the agent server, when the shared workspaces are shared again. */
  haldenSharingRestored: Nothing;
  haldenConfigErrorAsk: ConfigRecoveryRequest;
  haldenConfigAutoFixed: {
    workspacePath: string;
    filePath: string;
    removedMcps: RemovedConfigEntry[];
    removedAgents: RemovedConfigEntry[];
    removedOthers: Omit<RemovedConfigEntry, 'name'>[];
    /** The files that now contain the removed agents and other settings, which no page lists. */
    keptIn: string[];
    actions: ConfigChange[];
  };
  /** A damaged database was replaced by an empty one. `file` is where the old one is now. */
  haldenDatabaseSetAside: { file: string };
  haldenConfigRecovered: { workspacePath: string; action: ConfigRecoveredAction };
  haldenPresetUpgradeAsk: PresetUpgradeRequest;
  haldenPresetUpgradeResult: PresetUpgradeResult;
}
