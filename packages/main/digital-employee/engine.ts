/*
 * Builds the services of the digital employees and joins them by passing each one the parts it
 * works with, so the order of the lines follows from who needs whom. Parts that must agree share
 * one instance, such as the contexts, the store getter and the sets built here. Events of the
 * server come in through the lifecycle, which holds the session events, the startup, the recovery
 * and the follow-up of requests. Actions come in through one dispatcher that the register
 * functions fill. Stopping ends the lifecycle first and closes the store last.
 */
import { join } from 'node:path';
import type { DesktopShell } from '@velmor/desktop-shell';
import type { WorkspaceState } from '../agent-config/workspaces/workspace-state.ts';
import { skillSnapshotRoot } from '../agent-config/writer/employee-agent-profile.ts';
import type { GlobalSSE } from '../agent-server/events/global-sse.ts';
import type { SessionApiClient } from '../agent-server/sessions/session-api-client.ts';
import type { Logger } from '../core/base/host-logger.ts';
import { ActionDispatcher } from '../core/channel/action-dispatcher.ts';
import type { PageAddressing } from '../core/channel/page-addressing.ts';
import type { OstrelClient } from '../tools/hub/hub-client.ts';
import { globalSkillRoots } from '../tools/skills/skill-folders.ts';
import type { SkillManager } from '../tools/skills/skill-manager.ts';
import { ActionGuards } from './actions/action-guards.ts';
import { registerEmployeeActions } from './actions/employee-actions.ts';
import { registerFeedbackActions } from './actions/feedback-actions.ts';
import { registerLearningActions } from './actions/learning-actions.ts';
import { registerPackagingActions } from './actions/packaging-actions.ts';
import { registerRunActions } from './actions/run-actions.ts';
import { registerWorkItemActions } from './actions/work-item-actions.ts';
import { EmployeeContexts } from './context/employee-context.ts';
import { ExecutionPrompts } from './context/execution-prompt.ts';
import { MergeRequestFollowUp } from './delivery/merge-request-follow-up.ts';
import { MergedRegression } from './delivery/merged-regression.ts';
import { Settlement } from './delivery/settlement.ts';
import { FeedbackLogs } from './feedback/feedback-logs.ts';
import { FeedbackSync } from './feedback/feedback-sync.ts';
import { CapabilityLearnings } from './learnings/capability-learnings.ts';
import { MergeRequestProviders } from './merge-requests/merge-request-providers.ts';
import { OpenJobs } from './packaging/open-jobs.ts';
import { PackageRuns } from './packaging/package-run.ts';
import { AllowedConnections } from './project/allowed-connections.ts';
import { WorkItemContinuation } from './runs/continue-work-item.ts';
import { EmployeeAgents, writeEmployeeAgentProfile } from './runs/employee-agent.ts';
import { EmployeeSkillInstall } from './runs/employee-skill-install.ts';
import { IntegrationContext } from './runs/integration-context.ts';
import { LifecycleEngine } from './runs/lifecycle-engine.ts';
import { WorkItemReopening } from './runs/reopen-work-item.ts';
import { RunPreparation } from './runs/run-preparation.ts';
import { SessionEvents } from './runs/session-events.ts';
import { SessionFollowUps } from './runs/session-follow-up.ts';
import { SessionRecovery } from './runs/session-recovery.ts';
import { WorkItemStart } from './runs/start-work-item.ts';
import { StartupRecovery } from './runs/startup-recovery.ts';
import { EmployeeCatalogue } from './skills/employee-catalogue.ts';
import { SkillSnapshots } from './skills/skill-snapshots.ts';
import { StoreAccess } from './store/store-access.ts';

/**
 * Where a need is narrowed with Pick, the caller may pass any object that has just those methods.
 * A part that wants another method of the service needs the Pick widened first.
 */
export interface EngineNeeds {
  paths: Pick<DesktopShell['paths'], 'userData' | 'home'>;
  /** The folder of the agent's global configuration. */
  configDir: string;
  workspaces: () => Pick<WorkspaceState, 'getWorkspace'>;
  sessions: SessionApiClient;
  globalSse: Pick<GlobalSSE, 'on' | 'off'>;
  hub: Pick<OstrelClient, 'listOstrelSkills'>;
  skillManager: Pick<SkillManager, 'downloadSkill'>;
  pages: Pick<PageAddressing, 'broadcastToWindows'>;
  system: DesktopShell['system'];
  /** Called with the new path of the employees' database when it was damaged. */
  notifyDatabaseSetAside(file: string): void;
  log: Logger;
}

/** The digital employees of the process. */
export type DigitalEmployeeEngine = ReturnType<typeof createEngine>;

/** Builds every part by name. Nothing runs and no file is opened yet. */
export function createEngine(needs: EngineNeeds) {
  const { paths, configDir, workspaces, sessions, globalSse, hub, skillManager, pages, system, log } = needs;
  // The database, the feedback logs, the allowed connections and the release jobs all live below
  // this folder. Another path here would leave the existing data behind.
  const dataFolder = join(paths.userData, 'velmor-data', 'digital-employee');
  // The snapshots and the agents both get this folder and have to agree on it.
  const snapshotRoot = skillSnapshotRoot(paths.userData);
  const skillRoots = () => globalSkillRoots(paths);

  const catalogue = new EmployeeCatalogue(skillRoots);
  const contexts = new EmployeeContexts({ catalogue });
  const access = new StoreAccess(
    join(dataFolder, 'velmor.sqlite'),
    { catalogue, contexts },
    needs.notifyDatabaseSetAside,
  );
  // Other parts call this function detached from `access`, so it must not depend on `this`. They
  // get the function and not a store, so that building the engine opens nothing.
  const { getWorkItemStore } = access;
  const snapshots = new SkillSnapshots(snapshotRoot);
  const prompts = new ExecutionPrompts({ contexts, snapshots });
  const learnings = new CapabilityLearnings({ getWorkItemStore, contexts, snapshots, log });

  const mergeRequests = new MergeRequestProviders({ contexts });
  // Settlement and the follow-up of requests must see the same set. Spreading `delivery` copies
  // the reference, so a key that one of them adds is visible to the other at once.
  const inFlight = new Set<string>();
  const regression = new MergedRegression({ getWorkItemStore, contexts, learnings, log });
  const delivery = { getWorkItemStore, mergeRequests, regression, inFlight };
  const settlement = new Settlement({ ...delivery, sessions, learnings, log });
  const requestFollowUp = new MergeRequestFollowUp({ ...delivery, contexts, settlement });

  // Runs and feedback actions share this instance, because it keeps running downloads in a map in
  // memory. If both ask for the same log at once, the second waits for the first download. With
  // two instances, both would download into the same folder.
  const feedbackLogs = new FeedbackLogs({ getWorkItemStore, cacheRoot: join(dataFolder, 'feedback-logs') });
  const skills = new EmployeeSkillInstall({ catalogue, hub, skillManager, globalSkillRoots: skillRoots });
  const agents = new EmployeeAgents({ getWorkItemStore, contexts, sessions, configDir, snapshotRoot });
  const allowedConnections = new AllowedConnections({
    file: join(dataFolder, 'allowed-connections.json'),
    log,
    // The mode is looked up at each check and not kept. A workspace that is not found yields
    // undefined, which is not 'allow', and so has no full access.
    hasFullAccess: (id) => workspaces().getWorkspace(id)?.permissionMode === 'allow',
  });
  const integrationContext = new IntegrationContext({ getWorkItemStore, contexts, mergeRequests });
  const preparation = new RunPreparation({
    getWorkItemStore,
    contexts,
    prompts,
    agents,
    skills,
    allowedConnections,
    integrationContext,
    feedbackLogs,
    learnings,
    sessions,
  });
  // Start, reopening and continuation receive this one object through `run`, so each sees which
  // items the others have marked.
  const preparing = { startingWorkItems: new Set<string>(), reopeningWorkItems: new Set<string>() };
  const run = { getWorkItemStore, preparation, preparing };
  const start = new WorkItemStart(run);
  const reopening = new WorkItemReopening({ ...run, start });
  const continuation = new WorkItemContinuation({ ...run, contexts, mergeRequests, regression });
  const followUps = new SessionFollowUps({
    getWorkItemStore,
    contexts,
    prompts,
    agents,
    integrationContext,
    mergeRequests,
    regression,
    learnings,
    preparation,
  });

  // Recovery gets the very set that the start uses. Clear or change the set in place: a new set
  // assigned to `preparing` would leave recovery with the old one.
  const { startingWorkItems } = preparing;
  const recovery = new SessionRecovery({ getWorkItemStore, sessions, settlement, startingWorkItems, log });
  const startup = new StartupRecovery({
    // Wrapped in a function so that `check` keeps `access` as its `this`.
    checkStore: () => access.check(),
    getWorkItemStore,
    sessions,
    recovery,
    followUp: requestFollowUp,
    regression,
    learnings,
    log,
  });
  const events = new SessionEvents({ getWorkItemStore, sessions, settlement, log });
  const lifecycle = new LifecycleEngine({ globalSse, events, startup, recovery, followUp: requestFollowUp, log });

  const actions = new ActionDispatcher();
  const guards = new ActionGuards({ workspaces, getWorkItemStore });
  registerEmployeeActions(actions, {
    guards,
    getWorkItemStore,
    catalogue,
    writeAgentProfile: (employee) => writeEmployeeAgentProfile(employee, configDir),
    log,
  });
  registerWorkItemActions(actions, { guards, getWorkItemStore });
  // Here `mergeRequests` is the follow-up of requests, not the providers that bear this name
  // above. The shorthand would compile to the wrong object or fail on its type.
  registerRunActions(actions, {
    guards,
    getWorkItemStore,
    start,
    reopening,
    continuation,
    followUps,
    mergeRequests: requestFollowUp,
  });
  registerLearningActions(actions, { guards, getWorkItemStore, learnings });
  const feedbackSync = new FeedbackSync({ getWorkItemStore, allowedConnections, log });
  registerFeedbackActions(actions, { guards, getWorkItemStore, feedbackSync, feedbackLogs, system });
  const openJobs = new OpenJobs(join(dataFolder, 'release-jobs.json'), log);
  const packageRuns = new PackageRuns({ pages, openJobs, log });
  registerPackagingActions(actions, { guards, packageRuns, system });

  // The exported engine type is derived from this object, so a member added or removed here
  // changes it for every user of the type.
  return {
    /** Handles the actions that begin with "digitalEmployee:". */
    actions,
    lifecycle,
    startup,
    recovery,
    requestFollowUp,
    packageRuns,
    /** The engine cannot be started again, because its database is closed. */
    stop() {
      // The lifecycle ends before the database closes, since the parts it drives ask for the
      // store. In the other order, an event in between could meet a closed database.
      lifecycle.stop();
      access.close();
    },
  };
}
