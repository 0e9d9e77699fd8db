/*
 * Connects the program's digital employee actions to an engine that is imported only when
 * something needs it. Registration puts a handler on the action bus for each name in the table.
 * The first action, or the task that runs once the program is ready, starts the engine, and later
 * callers share the same promise. A handler passes its parameters to the engine's own dispatcher
 * and returns the first reply, or an error reply with code 500. The same promise tells the cleanup
 * whether there is an engine to stop.
 */
import type { DigitalEmployeeActions } from '@velmor/shared/actions/digital-employee';
import { fieldsOf } from '@velmor/shared/is-record';
import type { AgentConfigServices } from '../agent-config/register.ts';
import type { AgentServerServices } from '../agent-server/register.ts';
import { SessionApiClient } from '../agent-server/sessions/session-api-client.ts';
import { messageOf } from '../core/base/error-message.ts';
import type { CoreServices } from '../core/register.ts';
import type { ToolServices } from '../tools/register.ts';
import type { DigitalEmployeeEngine } from './engine.ts';

/** Listed here because they are registered before the engine is loaded. */
const ACTIONS = {
  'digitalEmployee:listEmployees': true,
  'digitalEmployee:saveEmployee': true,
  'digitalEmployee:listCapabilities': true,
  'digitalEmployee:listWorkItems': true,
  'digitalEmployee:nextBugKey': true,
  'digitalEmployee:listSessionBindings': true,
  'digitalEmployee:getWorkItem': true,
  'digitalEmployee:getWorkItemBySession': true,
  'digitalEmployee:prepareSessionFollowUp': true,
  'digitalEmployee:failSessionFollowUp': true,
  'digitalEmployee:listEvents': true,
  'digitalEmployee:listExecutions': true,
  'digitalEmployee:listTargetBranches': true,
  'digitalEmployee:reopenWorkItem': true,
  'digitalEmployee:createWorkItem': true,
  'digitalEmployee:importBugItems': true,
  'digitalEmployee:syncFeedback': true,
  'digitalEmployee:getFeedbackSyncState': true,
  'digitalEmployee:acceptDelivery': true,
  'digitalEmployee:reviseCapabilityLearning': true,
  'digitalEmployee:listCapabilityLearnings': true,
  'digitalEmployee:reviewCapabilityLearning': true,
  'digitalEmployee:openFeedbackLog': true,
  'digitalEmployee:updateWorkItem': true,
  'digitalEmployee:deleteWorkItem': true,
  'digitalEmployee:setStatus': true,
  'digitalEmployee:startWorkItem': true,
  'digitalEmployee:continueWorkItem': true,
  'digitalEmployee:retryMergeRequest': true,
  'digitalEmployee:listOnlyCopies': true,
  'digitalEmployee:cleanupWorktree': true,
  'digitalEmployee:getPackageStatus': true,
  'digitalEmployee:listPackageSchemes': true,
  'digitalEmployee:savePackageSchemes': true,
  'digitalEmployee:packageApp': true,
  'digitalEmployee:openPackageOutput': true,
  'digitalEmployee:openPackageArtifact': true,
} satisfies Record<keyof DigitalEmployeeActions, true>;

/** Starts the engine once the window shows its page, or at the first action: the program's start must not wait for it. */
export function registerDigitalEmployees(
  core: CoreServices,
  config: AgentConfigServices,
  server: AgentServerServices,
  tools: ToolServices,
): void {
  const { actions, ready, cleanup, log } = core;
  let engine: Promise<DigitalEmployeeEngine> | undefined;
  const getEngine = () => {
    // The assignment comes before any await, so actions that arrive during the start get the same
    // promise and no second engine is made. A rejected promise stays here too: later actions then
    // report that failure instead of starting again.
    engine ??= startEngine(core, config, server, tools);
    return engine;
  };

  // Object.keys gives plain strings, hence the cast. The "satisfies" clause on the table makes the
  // compiler refuse a missing or an unknown name, so this loop reaches every action of the shared
  // type.
  for (const name of Object.keys(ACTIONS) as (keyof DigitalEmployeeActions)[]) {
    // One handler serves all actions. The engine's own dispatcher checks the types of parameters and reply again.
    actions.on(name, (async (params: unknown) => {
      try {
        const loaded = await getEngine();
        const [reply] = await loaded.actions.emitWithReturn(name, fieldsOf(params) as never);
        return reply;
      } catch (error) {
        log.error(`[DigitalEmployee] ${name} failed:`, error);
        // A failed start of the engine ends here as well, so the caller gets a reply with a code
        // and not a rejection.
        return { code: 500, data: null, msg: messageOf(error) };
      }
    }) as never);
  }
  ready.add('digital-employees', () => {
    // Nobody awaits this promise. Without its own catch, a failed start would become an unhandled
    // rejection.
    getEngine().catch((error) => log.error('[DigitalEmployee] start failed:', error));
  });
  // Reads the variable instead of calling getEngine, so that quitting does not start an engine
  // just to stop it. A start that is under way is awaited first.
  cleanup.addServiceStop('digitalEmployee.stop', async () => (await engine)?.stop());
}

async function startEngine(
  { shell, settings, closePolicy, pages, log }: CoreServices,
  { workspaces }: AgentConfigServices,
  { service, events, environment, notifyDatabaseSetAside }: AgentServerServices,
  { hub, skillManager }: ToolServices,
): Promise<DigitalEmployeeEngine> {
  // Loaded late: SQLite is a compiled module, and the engine is large.
  const { createEngine } = await import('./engine.ts');
  const engine = createEngine({
    paths: shell.paths,
    configDir: environment.getEngineLayout().configDir,
    workspaces,
    sessions: new SessionApiClient(service, settings),
    globalSse: events.globalSse,
    hub,
    skillManager,
    pages,
    system: shell.system,
    notifyDatabaseSetAside,
    log,
  });
  // The count is read anew at each call, so packaging that begins later is seen too.
  closePolicy.addActivitySource(() => ({ runningCount: engine.packageRuns.runningCount, pendingCount: 0 }));
  engine.lifecycle.startDigitalEmployee();
  return engine;
}
