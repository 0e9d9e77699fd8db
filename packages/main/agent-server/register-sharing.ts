/*
 * Creates the objects behind phone access from the bottom up: the registry client, the run
 * tracker, the push notifier and the idle watcher come first, then the remote access manager, and
 * the workspace sharing on top. One run tracker serves both the idle watcher and the proxy, so the
 * two judge by the same runs. Once all is built, the sharing is hooked to the service's lifecycle,
 * the end of the user's session, the workspace registration, the network recovery and the
 * shutdown.
 */
import type { AgentConfigServices } from '../agent-config/register.ts';
import { serviceOrigins } from '../core/base/service-origins.ts';
import type { CoreServices } from '../core/register.ts';
import type { AgentEvents } from './events/agent-events.ts';
import type { HaldenService } from './service/halden-service.ts';
import { desktopFingerprint } from './sharing/desktop-fingerprint.ts';
import { MobileRoutes } from './sharing/mobile-routes.ts';
import { NetworkReadiness } from './sharing/network-readiness.ts';
import { PendingRunTracker } from './sharing/pending-run-tracker.ts';
import { PushNotifier } from './sharing/push-notifier.ts';
import { RegistryClient } from './sharing/registry-client.ts';
import { RemoteAccessManager } from './sharing/remote-access-manager.ts';
import { SessionIdleWatcher } from './sharing/session-idle-watcher.ts';
import { WorkspaceSharing } from './sharing/workspace-sharing.ts';
import type { WorkspaceRegistration } from './workspaces/workspace-registration.ts';

interface SharingParts {
  service: HaldenService;
  events: AgentEvents;
  registration: WorkspaceRegistration;
}

/** Builds the sharing of workspaces with phones, and connects it to the agent server, the network and the shutdown. */
export function registerSharing(
  { settings, pages, recovery, cleanup, log }: CoreServices,
  { cloudApi, userManager, getCurrentUserToken, providers, secrets, workspaces }: AgentConfigServices,
  { service, events, registration }: SharingParts,
): WorkspaceSharing {
  const registry = new RegistryClient(cloudApi, log);
  const pendingRunTracker = new PendingRunTracker(log);
  const pushNotifier = new PushNotifier({
    registry,
    // `remoteAccess` is declared further down and itself needs the watcher that holds this
    // notifier. The arrow breaks the circle, but must not be called before that declaration has
    // run.
    isRemoteAccessEnabled: (workspaceId) => remoteAccess.getStatus(workspaceId).enabled,
    log,
  });
  const sessionIdleWatcher = new SessionIdleWatcher({ service, runs: pendingRunTracker, notifier: pushNotifier, log });
  let fingerprint: Promise<string> | undefined;
  const remoteAccess: RemoteAccessManager = new RemoteAccessManager({
    registry,
    registryOrigin: serviceOrigins().account,
    network: new NetworkReadiness(),
    desktop: {
      name: () => settings.loadDesktopName(),
      // The first call starts the computation and later ones share its promise, so two callers at
      // once do not compute it twice. The name above is loaded anew at each call.
      fingerprint: () => (fingerprint ??= desktopFingerprint()),
    },
    watcher: sessionIdleWatcher,
    sessionToken: getCurrentUserToken,
    log,
  });
  const sharing = new WorkspaceSharing({
    service,
    remoteAccess,
    proxy: {
      routes: new MobileRoutes({ providers, secrets, settings, pages, log }),
      runs: pendingRunTracker,
      repairIfRefused: (workspaceId) => service.repairIfRefused(workspaceId),
      log,
    },
    globalSse: events.globalSse,
    workspaces,
    settings,
    pages,
    currentPhone: () => userManager.getCurrentUser().data?.userInfo?.phone ?? null,
    log,
  });

  service.addLifecycleListener(sharing);
  userManager.onSessionExpired(() => void sharing.closeAccess());
  // The same restore is also a follow-up below and is handed to the login restart by the caller,
  // so it has to bear repeated calls.
  registration.addEarlyStep(() => sharing.restoreSharingWorkspaces());
  registration.addFollowUps({ restoreSharingWorkspaces: () => sharing.restoreSharingWorkspaces() });
  recovery.register('remote-access', () => remoteAccess.forceReconnectAll());
  // The stop of the agent server does not wait for the message to the cloud.
  cleanup.addServiceStop('sharing.stop', () => sharing.onStop());
  return sharing;
}
