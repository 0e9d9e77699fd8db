/*
 * Assembles the agent server from its process layer up to the hooks of the surrounding program.
 * The environment and the configuration come first, then the service with its supervisor, then the
 * events, registration, sharing and restarts that listen to that service. Nothing is spawned
 * during assembly: reaping leftover processes and starting the server are handed to `ready` as
 * steps. Several parts need each other, so some get arrow functions that look up a later constant
 * when called, and the order of the statements matters.
 */
import { providerKeyVariables } from '../agent-config/models/own-providers.ts';
import { PresetUpgrader } from '../agent-config/presets/preset-upgrader.ts';
import type { AgentConfigServices } from '../agent-config/register.ts';
import { ConfigRecovery } from '../agent-config/repair/config-recovery.ts';
import { RecoveryMessages } from '../agent-config/repair/recovery-messages.ts';
import { defaultWorkspaceFolder } from '../agent-config/workspaces/default-workspace.ts';
import { messageOf } from '../core/base/error-message.ts';
import type { CoreServices } from '../core/register.ts';
import { registerAgentServerActions } from './agent-server-actions.ts';
import { activityHost, sessionEventsHost } from './events/activity-hosts.ts';
import { AgentEvents } from './events/agent-events.ts';
import { wireAgentEvents } from './events/event-wiring.ts';
import { SidecarRegistry } from './process/sidecar-registry.ts';
import { Supervisor } from './process/supervisor.ts';
import { registerSharing } from './register-sharing.ts';
import { registerTasks } from './register-tasks.ts';
import { startDefaultWorkspaceService } from './service/default-start.ts';
import { EnvironmentRefresh } from './service/environment-refresh.ts';
import { HaldenService } from './service/halden-service.ts';
import { ImageAgentSync } from './service/image-agent-sync.ts';
import { LoginRestart } from './service/login-restart.ts';
import { ServerEnvironment } from './service/server-environment.ts';
import { ServerLauncher } from './service/server-launcher.ts';
import { WorkspaceConfiguration } from './service/workspace-configuration.ts';
import { WorkspaceDiagnosis } from './service/workspace-diagnosis.ts';
import { reinjectWorkspacePermission } from './workspaces/permission-mode-change.ts';
import { injectPresets } from './workspaces/preset-injection.ts';
import { workspaceHost } from './workspaces/workspace-host.ts';
import { WorkspaceRegistration } from './workspaces/workspace-registration.ts';

/** What later subsystems may use of the agent server. */
export interface AgentServerServices {
  service: HaldenService;
  events: AgentEvents;
  environment: ServerEnvironment;
  configuration: WorkspaceConfiguration;
  /** Takes the steps that follow the registration of the workspaces: sharing, the scheduler. */
  registration: WorkspaceRegistration;
  /** Tells the user that a damaged database was set aside, and where it is now. */
  notifyDatabaseSetAside(file: string): void;
}

/** Builds what starts, watches and restarts the agent server. */
export function registerAgentServer(core: CoreServices, config: AgentConfigServices): AgentServerServices {
  // The order below follows the needs: the refresh takes the activity store of `events`, the login
  // restart takes `refresh` and `sharing`, and the actions take nearly all of them.
  const { shell, actions, localInterface, pages, settings, log } = core;
  const { workspaces, presetRegistry } = config;
  const environment = createEnvironment(core, config);
  // The arrow for `isAway` reads `service`, which is declared further down because it needs this
  // configuration. Asking for it before `createService` has returned would throw.
  const configuration = new WorkspaceConfiguration(
    config.injector,
    config.repair,
    environment,
    workspaces,
    (folder) => service.isAway(folder),
    log,
  );
  const recoveryMessages = new RecoveryMessages(pages, log);
  const { configDir } = environment.getEngineLayout();
  const recovery = new ConfigRecovery({
    configDir,
    repair: config.repair,
    messages: recoveryMessages,
    configuration,
    log,
  });
  // One notice serves three sources: a file that the injector sets aside, a database that the
  // server sets aside, and a lost list of workspaces. Each passes the path on to the messages.
  const notifyDatabaseSetAside = (file: string) => recoveryMessages.notifyDatabaseSetAside(file);
  config.injector.onFileSetAside(notifyDatabaseSetAside);
  const service = createService(core, config, { environment, configuration, recovery, notifyDatabaseSetAside });
  const events = followEvents(core, config, service);
  const registration = new WorkspaceRegistration({
    service,
    workspaces,
    configuration,
    recovery,
    notifyListLost: notifyDatabaseSetAside,
    log,
  });
  service.setPostStartHook((server) => registration.registerWorkspacesAfterStart(server));
  service.addLifecycleListener(registration);
  followPresets(core, config, { service, configuration, registration });
  const sharing = registerSharing(core, config, { service, events, registration });

  const refresh = new EnvironmentRefresh({ service, activity: events.activityStore, log });
  // Set afterwards because the refresh is itself built with the service.
  service.setIdleRestart(() => refresh.restartOrPutOff());
  const loginRestart = new LoginRestart({
    service,
    refresh,
    pages,
    sessionToken: config.getCurrentUserToken,
    // The phone number stands for the account; null when no user or no number is known.
    account: () => config.userManager.getCurrentUser().data?.userInfo?.phone ?? null,
    provisionKey: () => config.routerKey.autoProvisionPlexaKey(),
    restoreSharing: () => sharing.restoreSharingWorkspaces(),
    log,
  });
  service.addLifecycleListener(loginRestart);
  // The windows hear of the key after the request has resolved, whatever `restarted` says, because
  // the list of providers may have changed without a restart.
  config.routerKey.onLateKey(() => {
    void refresh
      .request()
      .then(({ restarted }) => restarted)
      .then(() => pages.broadcastToWindows('haldenProvidersChanged', {}));
  });
  registerAgentServerActions(actions, {
    service,
    workspaces,
    configuration,
    registration,
    sharing,
    settings,
    log,
    loginRestart,
    refresh,
    // Reads the summary at the moment of the question, so the policy decides on the tasks running
    // then.
    mayEndTasks: () => core.closePolicy.confirmNewKeys(events.summary()),
    recoveryMessages,
    applyPermissionMode: (workspace, before) =>
      reinjectWorkspacePermission({ service, refresh, events, configuration, registration, log }, workspace, before),
    system: shell.system,
  });
  localInterface.addHost(
    'workspace',
    workspaceHost({ workspaces, service, configuration, registration, presetRegistry, home: shell.paths.home }),
  );

  // A refreshed catalogue can change the global configuration. An outcome other than the two below
  // leaves no line in the log.
  config.catalog.plexaCatalogEvents.on('refreshed', ({ region }) => {
    const outcome = configuration.writeGlobalZarnConfigIfChanged();
    if (outcome === 'skipped') log.warn('[HaldenService] post-catalog-refresh zarn.jsonc sync failed');
    if (outcome === 'written') {
      log.info(`[HaldenService] global zarn.jsonc updated after plexa catalog refresh (${region})`);
    }
  });
  startWithProgram(core, config, { service, refresh });
  registerTasks(core, config, { service, events, registration });

  const imageAgent = new ImageAgentSync(service, refresh, configuration, log);
  // The configuration services were built before the agent server and cannot import its objects,
  // so they get these functions to reach it. This comes last, when everything the functions use
  // exists.
  config.connectAgentServer({
    isBusy: () => events.isBusy(),
    isRunning: () => service.isRunning(),
    isAway: (folder) => service.isAway(folder),
    stop: () => service.stop(),
    refreshEnvironment: () => refresh.request(),
    writeGlobalZarnConfigIfChanged: () => configuration.writeGlobalZarnConfigIfChanged(),
    syncImageAgentModelConfig: () => imageAgent.syncImageAgentModelConfig(),
  });
  return { service, events, environment, configuration, registration, notifyDatabaseSetAside };
}

/**
 * Registers a source function, not values: keys and the session token are read whenever the
 * environment asks, so a key entered later is picked up without building this anew.
 */
function createEnvironment({ shell, settings }: CoreServices, { secrets, getCurrentUserToken }: AgentConfigServices) {
  const environment = new ServerEnvironment(shell.paths);
  // The spread comes first, so the three named variables win. If `providerKeyVariables` also
  // returned a `PLEXA_API_KEY`, the value from `secrets` would replace it.
  environment.addSource(() => ({
    ...providerKeyVariables({ settings, secrets }),
    PLEXA_API_KEY: secrets.getApiKey('plexa'),
    PLEXA_CN_API_KEY: secrets.getApiKey('plexa-cn'),
    BRANTLE_SSO_TOKEN: getCurrentUserToken(),
  }));
  return environment;
}

/**
 * All four go to the launcher. The recovery also goes to the diagnosis, and the notice to the
 * supervisor.
 */
interface ConfigurationSources {
  environment: ServerEnvironment;
  configuration: WorkspaceConfiguration;
  recovery: ConfigRecovery;
  notifyDatabaseSetAside(file: string): void;
}

/**
 * Builds the chain registry, supervisor, launcher, service, and hooks both ends of the program's
 * life to it: the reaping before the start, and two ways of ending the server at shutdown.
 */
function createService(core: CoreServices, config: AgentConfigServices, sources: ConfigurationSources): HaldenService {
  const { shell, ready, cleanup, pages, log } = core;
  const userDataFolder = shell.paths.userData;
  // One instance has to serve the supervisor, the reaping and the killer. It keeps this run's
  // processes in memory as well, so the killer finds a server whose record could not be written.
  const registry = new SidecarRegistry(userDataFolder, log);
  const supervisor = new Supervisor(registry, log);
  supervisor.onDatabaseSetAside(sources.notifyDatabaseSetAside);
  const launcher = new ServerLauncher({
    ...sources,
    supervisor,
    installation: shell,
    userDataFolder,
    log,
  });
  const { injector, workspaces, presetRegistry, presetInjector } = config;
  const parts = {
    injector,
    // A factory, because the upgrader needs a way to reload a workspace that does not exist yet at
    // this point. Whoever calls it supplies that function.
    createPresetUpgrader: (reloadWorkspace: (id: string) => Promise<boolean>) =>
      new PresetUpgrader({ workspaces, presetRegistry, presetInjector, reloadWorkspace, pages, log }),
  };
  const diagnosis = new WorkspaceDiagnosis(launcher, sources.recovery, log);
  const service = new HaldenService(launcher, diagnosis, parts, pages, log);

  // This must be over before the first spawn: a server started earlier would already be in the PID
  // file and would be ended as an orphan. The catch lets the program start even when the reaping
  // fails.
  ready.addPreparation(() =>
    registry.reapOrphans().catch((error) => log.warn(`[Main] reapOrphans failed (non-fatal): ${messageOf(error)}`)),
  );
  cleanup.addServiceStop('haldenManager.stop', () => service.stopForGood());
  // The killer works synchronously, for an exit that can no longer wait for the promise of
  // `stopForGood`.
  cleanup.setSidecarKiller(() => registry.killAllSidecarsSync());
  return service;
}

/**
 * Offers preset upgrades on two occasions: when the service starts for a workspace, and as a
 * follow-up of the registration. The upgrader is fetched from the service at each use.
 */
function followPresets(
  { log }: CoreServices,
  { workspaces, presetRegistry, presetInjector }: AgentConfigServices,
  { service, configuration, registration }: Pick<AgentServerServices, 'service' | 'configuration' | 'registration'>,
): void {
  const needs = { workspaces, presetRegistry, presetInjector, log };
  service.addLifecycleListener({
    onStart({ workspaceId }) {
      // A start without a workspace has no presets to compare.
      if (!workspaceId) return;
      service
        .getPresetUpgrader()
        .checkAndPrompt(workspaceId)
        .catch((error) => log.warn('[HaldenService] preset upgrade check error:', error));
    },
  });
  registration.addFollowUps({
    injectPresets: (local) => injectPresets({ ...needs, configuration }, local),
    checkAndPrompt: (id) => service.getPresetUpgrader().checkAndPrompt(id),
  });
}

/**
 * Creates the event hub and ties it to the service, the local interface, the network recovery, the
 * power events and the close policy. The stream has to be settled before the service counts as
 * ready.
 */
function followEvents(core: CoreServices, { workspaces }: AgentConfigServices, service: HaldenService): AgentEvents {
  const { localInterface, recovery, powerEvents, closePolicy, pages, taskNotifier, log } = core;
  const events = new AgentEvents(log);
  service.addLifecycleListener(events);
  // The stream replays nothing: a prompt posted before it is open could lose its first permission request.
  service.setReadyCondition(() => events.globalSse.settled());
  wireAgentEvents(events, { service, pages, workspaces, taskNotifier, log });
  localInterface.addHost('activity', activityHost(events));
  localInterface.addHost('session-events', sessionEventsHost(events.sessionEventBroker));
  recovery.register('global-sse', () => events.globalSse.recoverAfterNetwork());
  powerEvents.addSleeper(events.globalSse);
  // A function and not a snapshot, so the close policy sees the activity at the time it asks.
  closePolicy.addActivitySource(() => events.summary());
  return events;
}

function startWithProgram(
  { shell, ready, log }: CoreServices,
  config: AgentConfigServices,
  { service, refresh }: { service: HaldenService; refresh: EnvironmentRefresh },
): void {
  const { workspaces } = config;
  // Starts out resolved, so the server step has a promise to pass on even if the catalogue step
  // has not run.
  let catalogueRefresh = Promise.resolve();
  // Keep this step before `agent-server`, which passes on the promise found in the variable at
  // that moment; in the reverse order it would pass the resolved one and nothing would wait for
  // the catalogue. The braces return nothing, so the refresh does not hold up this step.
  ready.add('model-catalogue', () => {
    catalogueRefresh = config.catalog.refreshModelsOnStartup();
  });
  ready.add('agent-server', () => {
    if (workspaces().bootstrap().workspaces.length === 0) {
      log.info('[Main] No workspaces available, skipping Halden service startup');
      return;
    }
    const defaultFolder = defaultWorkspaceFolder(shell.paths.home);
    // With workspaces but no default local one, the service still starts, in the default folder
    // under the user's home.
    const folder = workspaces().getDefaultLocalWorkspace(defaultFolder)?.path ?? defaultFolder;
    log.info(`[Halden] Service workspace at ${folder}`);
    const provisionKey = () => config.routerKey.autoProvisionPlexaKey();
    // Not awaited, so a slow start does not hold up the step. The key is passed as a function and
    // the catalogue as a promise, which leaves it to the start when to use them.
    void startDefaultWorkspaceService({ service, refresh, folder, provisionKey, catalogueRefresh, log });
  });
}
