/*
 * Builds the objects that run the agent server and ties them to the host's start, stop, sleep and
 * page channels. The environment feeds the configuration, both feed the launcher, and the service
 * starts the server through that launcher. Events and workspace registration follow the service as
 * lifecycle listeners. Start work is queued on `ready` and stop work on `cleanup`, so the order of
 * the `ready` steps matters. The caller gets back a small set of functions for account and
 * settings code.
 */
import type { AgentAtWork } from '../agent-config/account/account-actions.ts';
import type { Account } from '../agent-config/account.ts';
import type { ConfiguredAgentServer } from '../agent-config/model-settings/model-settings.ts';
import { providerKeyVariables } from '../agent-config/models/own-providers.ts';
import { defaultWorkspaceFolder } from '../agent-config/workspaces/default-workspace.ts';
import { messageOf } from '../core/base/error-message.ts';
import type { HostGround } from '../core/host-ground.ts';
import { registerAgentServerActions } from './agent-server-actions.ts';
import { activityHost, sessionEventsHost } from './events/activity-hosts.ts';
import { AgentEvents } from './events/agent-events.ts';
import { wireAgentEvents } from './events/event-wiring.ts';
import { SidecarRegistry } from './process/sidecar-registry.ts';
import { Supervisor } from './process/supervisor.ts';
import { startDefaultWorkspaceService } from './service/default-start.ts';
import { HaldenService } from './service/halden-service.ts';
import { ImageAgentSync } from './service/image-agent-sync.ts';
import { LoginRestart } from './service/login-restart.ts';
import { ServerEnvironment } from './service/server-environment.ts';
import { ServerLauncher } from './service/server-launcher.ts';
import { WorkspaceConfiguration } from './service/workspace-configuration.ts';
import { reinjectWorkspacePermission } from './workspaces/permission-mode-change.ts';
import { workspaceHost } from './workspaces/workspace-host.ts';
import { WorkspaceRegistration } from './workspaces/workspace-registration.ts';

/** Puts together what keeps the agent server ready, and gives what account and settings need of it. */
export function registerAgentServer(ground: HostGround, account: Account): AgentAtWork & ConfiguredAgentServer {
  const { shell, actions, localInterface, pages, workspaces, log } = ground;
  const environment = createEnvironment(ground, account);
  const configuration = new WorkspaceConfiguration(account.injector, environment, workspaces, log);
  const service = createService(ground, environment, configuration);
  const events = followEvents(ground, service);
  const registration = new WorkspaceRegistration({ service, workspaces, configuration, log });
  service.addLifecycleListener(registration);

  // Actions and the workspace host draw on the same instances, so a state change made through one
  // is seen by the other.
  const parts = { ...ground, service, events, configuration, registration };
  const provisionKey = () => account.routerKey.autoProvisionPlexaKey();
  const loginRestart = new LoginRestart({
    service,
    pages,
    sessionToken: account.getCurrentUserToken,
    provisionKey,
    log,
  });
  registerAgentServerActions(actions, {
    ...parts,
    loginRestart,
    // Binds the shared parts here, so the action has to supply nothing but the workspace.
    applyPermissionMode: (workspace) => reinjectWorkspacePermission(parts, workspace),
    system: shell.system,
  });
  localInterface.addHost('workspace', workspaceHost({ ...parts, home: shell.paths.home }));

  // A refreshed catalogue can change the generated configuration. Results other than 'written' end
  // here without a log line.
  account.catalog.plexaCatalogEvents.on('refreshed', ({ region }) => {
    if (configuration.writeGlobalZarnConfigIfChanged() !== 'written') return;
    log.info(`[HaldenService] global zarn.jsonc updated after plexa catalog refresh (${region})`);
  });
  startWithProgram(ground, account, service);

  const imageAgent = new ImageAgentSync(service, configuration, log);
  return {
    // These wrappers call through their object, so a caller may pass the functions around without
    // losing `this`.
    isBusy: () => events.isBusy(),
    isRunning: () => service.isRunning(),
    stop: () => service.stop(),
    restartZarnForEnvRefresh: () => service.restartZarnForEnvRefresh(),
    writeGlobalZarnConfigIfChanged: () => configuration.writeGlobalZarnConfigIfChanged(),
    syncImageAgentModelConfig: () => imageAgent.syncImageAgentModelConfig(),
  };
}

function createEnvironment({ shell, settings }: HostGround, { secrets, getCurrentUserToken }: Account) {
  const environment = new ServerEnvironment(shell.paths);
  // The source is a function, so keys and the user's token are read when it is called, not when
  // the environment is built. The named keys come after the spread and win over a provider
  // variable of the same name.
  environment.addSource(() => ({
    ...providerKeyVariables({ settings, secrets }),
    PLEXA_API_KEY: secrets.getApiKey('plexa'),
    PLEXA_CN_API_KEY: secrets.getApiKey('plexa-cn'),
    BRANTLE_SSO_TOKEN: getCurrentUserToken(),
  }));
  return environment;
}

function createService(ground: HostGround, environment: ServerEnvironment, configuration: WorkspaceConfiguration) {
  const { shell, ready, cleanup, pages, log } = ground;
  const userDataFolder = shell.paths.userData;
  // One registry serves the supervisor, the reaping of orphans and the synchronous kill, so all
  // three work on the same record of processes.
  const registry = new SidecarRegistry(userDataFolder, log);
  const supervisor = new Supervisor(registry, log);
  const launcher = new ServerLauncher({
    supervisor,
    environment,
    configuration,
    installation: shell,
    userDataFolder,
    log,
  });
  const service = new HaldenService(launcher, pages, log);

  // The rejection is caught here, so a failed reaping costs a warning and does not fail the
  // preparation.
  ready.addPreparation(() =>
    registry.reapOrphans().catch((error) => log.warn(`[Main] reapOrphans failed (non-fatal): ${messageOf(error)}`)),
  );
  cleanup.addServiceStop('haldenManager.stop', () => service.stopForGood());
  // This way goes past the service and straight to the registry, and has no promise to wait for.
  cleanup.setSidecarKiller(() => registry.killAllSidecarsSync());
  return service;
}

function followEvents(ground: HostGround, service: HaldenService): AgentEvents {
  const { localInterface, recovery, powerEvents, closePolicy, log } = ground;
  const events = new AgentEvents(log);
  // Added before the workspace registration, which `registerAgentServer` attaches once this method
  // has returned.
  service.addLifecycleListener(events);
  wireAgentEvents(events, { ...ground, service });
  localInterface.addHost('activity', activityHost(events));
  localInterface.addHost('session-events', sessionEventsHost(events.sessionEventBroker));
  recovery.register('global-sse', () => events.globalSse.recoverAfterNetwork());
  powerEvents.addSleeper(events.globalSse);
  // Passes a function, so the policy sees the activity at the moment it asks. A snapshot taken
  // here would stay empty.
  closePolicy.setActivitySource(() => events.activityStore.snapshot());
  return events;
}

function startWithProgram({ shell, ready, workspaces, log }: HostGround, account: Account, service: HaldenService) {
  // Starts out resolved, so the agent-server step has a promise to pass on even if no refresh has
  // begun.
  let catalogueRefresh = Promise.resolve();
  // Keeps the promise without returning it, so this step does not hold up the ones after it. It
  // has to run before 'agent-server', which reads the variable when its own turn comes.
  ready.add('model-catalogue', () => {
    catalogueRefresh = account.catalog.refreshModelsOnStartup();
  });
  ready.add('agent-server', () => {
    if (workspaces().bootstrap().workspaces.length === 0) {
      log.info('[Main] No workspaces available, skipping Halden service startup');
      return;
    }
    const defaultFolder = defaultWorkspaceFolder(shell.paths.home);
    // Without a default local workspace, or with one that has no path, the default folder under
    // the user's home is used.
    const folder = workspaces().getDefaultLocalWorkspace(defaultFolder)?.path ?? defaultFolder;
    log.info(`[Halden] Service workspace at ${folder}`);
    const provisionKey = () => account.routerKey.autoProvisionPlexaKey();
    // Not awaited: the step ends while the service is still starting.
    void startDefaultWorkspaceService({ service, folder, provisionKey, catalogueRefresh, log });
  });
}
