/*
 * Creates the account, model, preset, workspace and cloud chat services, connects them to the
 * app's actions and start sequence, and hands them on to later subsystems. registerAgentConfig
 * leaves much of the work to callbacks: preparations and ready steps open the secrets and the
 * workspace list, load the user and refresh the schema. Actions that need the agent server follow
 * only when the caller passes one to connectAgentServer. The workspace list is shared through a
 * single getter, which opens it at the first call.
 */
import { getAppInfo } from '../core/base/app-info.ts';
import type { CoreServices } from '../core/register.ts';
import type { SecureStorage } from '../core/storage/secure-storage.ts';
import { type AgentActivity, registerAccountActions } from './account/account-actions.ts';
import { registerBrantleActions } from './account/brantle-actions.ts';
import { BrantleConsole } from './account/brantle-console.ts';
import type { UserManager } from './account/user-manager.ts';
import { createAccount } from './account-services.ts';
import { AnswerFile } from './chat/answer-file.ts';
import { type ChatServices, registerChatActions } from './chat/chat-actions.ts';
import { ChatEngine } from './chat/chat-engine.ts';
import { ConversationApi } from './chat/conversation-api.ts';
import { ConversationHub } from './chat/conversation-hub.ts';
import type { CloudApi } from './cloud/cloud-api.ts';
import { GlobalManager } from './cloud/global-manager.ts';
import { registerPlexaActions } from './cloud/plexa-account-api.ts';
import type { ConfiguredAgentServer } from './model-settings/model-settings.ts';
import { registerModelSettingsActions } from './model-settings/model-settings-actions.ts';
import type { ModelProviders } from './models/model-providers.ts';
import type { PlexaAutoConfig } from './models/plexa-auto-config.ts';
import type { PlexaCatalog } from './models/plexa-catalog.ts';
import type { PresetInjector } from './presets/preset-injector.ts';
import type { PresetRegistry } from './presets/preset-registry.ts';
import { inheritedEnvironment } from './programs/sidecar-env.ts';
import { listSidecarBinaries, readZarnPackageVersion } from './programs/sidecar-inventory.ts';
import { ConfigRepair } from './repair/config-repair.ts';
import { PendingEntryFiles } from './repair/pending-config-entries.ts';
import { ensureDefaultWorkspace } from './workspaces/default-workspace.ts';
import { migrateLegacyWorkspaceStore } from './workspaces/legacy-workspace-import.ts';
import { openWorkspaceState, type WorkspaceState } from './workspaces/workspace-state.ts';
import type { ConfigInjector } from './writer/config-injector.ts';

/** What later subsystems may use of the account, the workspace list and the agent's configuration. */
export interface AgentConfigServices {
  cloudApi: CloudApi;
  userManager: UserManager;
  globalManager: GlobalManager;
  /** The cloud chat. */
  chat: ChatServices;
  /**
   * Asked at each use, since a token can come and go while the app runs; null means that there is
   * none.
   */
  getCurrentUserToken: () => string | null;
  secrets: SecureStorage;
  catalog: PlexaCatalog;
  providers: ModelProviders;
  routerKey: PlexaAutoConfig;
  injector: ConfigInjector;
  presetRegistry: PresetRegistry;
  presetInjector: PresetInjector;
  repair: ConfigRepair;
  /** The entries that a repair has held back, for the MCP pages to list, restore and drop. */
  pendingEntries: PendingEntryFiles;
  /** Opens the list at the first call, which must not come before the ready sequence. */
  workspaces: () => WorkspaceState;
  /** Registers the actions that need the agent server: a sign-out stops it, a changed key restarts it. */
  connectAgentServer(server: AgentActivity & ConfiguredAgentServer): void;
}

/**
 * The order follows what the constructors need. The account comes first, since its cloudApi goes
 * into the global manager and the chat, and the global manager must exist before the chat engine,
 * which takes it as its models.
 */
export function registerAgentConfig(core: CoreServices): AgentConfigServices {
  const { shell, mainWindow, actions, ready, recovery, cleanup, closePolicy, pages } = core;
  const { settings, temporaryFiles, log } = core;
  const {
    origins,
    cloudApi,
    userManager,
    getCurrentUserToken,
    secrets,
    catalog,
    providers,
    plexaAccount,
    routerKey,
    injector,
    presetRegistry,
    presetInjector,
  } = createAccount({ shell, mainWindow, actions, settings, log });
  const globalManager = new GlobalManager({
    cloudApi,
    shell,
    pages,
    recovery,
    temporaryFiles,
    webOrigin: origins.web,
    log,
  });
  // This yields a getter and not the list itself, so the list is not opened while services are
  // still being registered.
  const workspaces = registerWorkspaceList(core, injector);
  // The repair and the returned services share this one instance, so the MCP pages work on the
  // same entries that a repair holds back.
  const pendingEntries = new PendingEntryFiles(log);

  registerPlexaActions(actions, plexaAccount);
  const brantle = new BrantleConsole({ origin: origins.brantle, users: userManager, env: process.env, log });
  registerBrantleActions(actions, brantle, log);
  const chat = new ChatEngine({
    cloudApi,
    models: globalManager,
    answerFile: new AnswerFile(shell.paths.userData, log),
    accountOrigin: origins.account,
    currentToken: getCurrentUserToken,
    // Looked up at each call, because the user can change. Whatever is missing on the way, from
    // the data to the phone, the answer is null.
    currentPhone: () => userManager.getCurrentUser().data?.userInfo?.phone ?? null,
    log,
  });
  cleanup.addServiceStop('chat.storeAnswers', () => chat.storeAnswers());
  // A function, so that the number of running chats is current whenever the close policy asks. The
  // chat reports nothing as pending.
  closePolicy.addActivitySource(() => ({ runningCount: chat.runningCount, pendingCount: 0 }));
  const chatServices: ChatServices = {
    conversationHub: new ConversationHub({ cloudApi, pages, recovery, log }),
    conversation: new ConversationApi(cloudApi, chat),
    chat,
  };
  registerChatActions(actions, { ...chatServices, cloudApi, shell, temporaryFiles, log });
  registerDiagnosticsReporter(core, cloudApi);
  // The promise is dropped on purpose: the start sequence does not wait for the user info to
  // arrive.
  ready.add('app-context', () => void userManager.loadUserInfo());
  // The token is looked up at each document and not just once, so a page that loads after the
  // sign-in starts the background steps that the login view left out.
  mainWindow.onCreated(({ page }) => {
    // The login view needs no agent server, whose start would only delay it.
    page.on('document-received', () => getCurrentUserToken() && ready.runBackground());
  });
  ready.addPreparation(() => secrets.prepare());
  // Returns at once as well, so a slow refresh does not hold up the step that starts it.
  const refreshConfigSchemaCache = () => void injector.refreshSchemaCache();
  ready.add('agent-config-schema', refreshConfigSchemaCache);

  return {
    cloudApi,
    userManager,
    globalManager,
    chat: chatServices,
    getCurrentUserToken,
    secrets,
    catalog,
    providers,
    routerKey,
    injector,
    presetRegistry,
    presetInjector,
    repair: new ConfigRepair(injector, pendingEntries, log),
    pendingEntries,
    workspaces,
    // Separate from the set-up above, since the server is handed in only later. Until then the
    // account and model settings actions are not registered.
    connectAgentServer(server) {
      registerAccountActions(actions, userManager, globalManager, cloudApi, server);
      registerModelSettingsActions(actions, {
        settings,
        secrets,
        providers,
        catalog,
        plexaAccount,
        routerKey,
        // Wrapped in a function, so that the configuration is built at the time of the call and
        // the method keeps its injector.
        buildDefaultConfig: () => injector.buildConfig(),
        server,
        pages,
        installation: shell,
        sidecarEnv: inheritedEnvironment,
        log,
      });
    },
  };
}

function registerDiagnosticsReporter({ shell, ready, logManager }: CoreServices, cloud: CloudApi): void {
  // The log manager is fetched inside the step and not at registration. If there is none by then,
  // no reporter is set.
  ready.add('app-context', () =>
    logManager()?.setReporter(async (userDataFolder, feedback) => {
      // Loaded on first use, and the zip library with it.
      const { reportDiagnostics } = await import('../core/maintenance/report-diagnostics.ts');
      return reportDiagnostics(userDataFolder, feedback, {
        cloud,
        app: getAppInfo(shell),
        appFolder: shell.paths.app,
        // Passed as functions, so that reportDiagnostics decides when the agent's files are looked
        // up.
        listSidecarBinaries: () => listSidecarBinaries(shell),
        readZarnPackageVersion: () => readZarnPackageVersion(shell),
      });
    }),
  );
}

/**
 * Registers two steps around the list, a preparation that opens it early and a ready step that
 * completes it, and returns the getter that both of them use.
 */
function registerWorkspaceList({ shell, ready, log }: CoreServices, injector: ConfigInjector): () => WorkspaceState {
  // Opened on first use: a second start of the program, which ends at once, must not touch the list.
  let workspaceState: WorkspaceState | undefined;
  const getWorkspaceState = () => {
    // An opening that throws assigns nothing, so the next call tries again. Once it succeeds, all
    // callers get the same object, and changes made through one are seen by the others.
    workspaceState ??= openWorkspaceState(shell.paths.userData, shell.paths.home, log);
    return workspaceState;
  };
  ready.addPreparation(async () => {
    try {
      getWorkspaceState();
    } catch {
      // The log has not started yet. The step below opens the list again, and its failure is reported.
    }
  });
  ready.add('workspaces', () => {
    const workspaces = getWorkspaceState();
    // Comes before the list is read, so that the loop below can cover the default workspace too.
    ensureDefaultWorkspace(workspaces, shell.paths.home, log);
    // Entries of another type or without a path are passed over, as they name no local folder to
    // work on.
    for (const { path, workspaceType } of workspaces.bootstrap().workspaces) {
      if (workspaceType === 'local' && path) injector.removeLegacyControlChrome(path);
    }
    // Runs after the loop, so a workspace that it might add is not visited there during this
    // start.
    migrateLegacyWorkspaceStore(workspaces, shell.paths.userData, log);
  });
  return getWorkspaceState;
}
