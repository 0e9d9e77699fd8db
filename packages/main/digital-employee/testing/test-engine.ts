import type { ParamsOf } from '@velmor/shared/actions/action';
import type { DigitalEmployeeActions } from '@velmor/shared/actions/digital-employee';
import type { PermissionMode } from '@velmor/shared/actions/workspace';
import { GlobalSSE } from '../../agent-server/events/global-sse.ts';
import type { ServerAccess } from '../../agent-server/service/server-request.ts';
import { SessionApiClient } from '../../agent-server/sessions/session-api-client.ts';
import { createEngine, type EngineNeeds } from '../engine.ts';

export interface EngineOptions {
  /** The folder of every workspace, whatever its id. */
  folder: string;
  paths: EngineNeeds['paths'];
  /** The folder of the agent's global configuration. */
  configDir: string;
  access: ServerAccess;
  /** Of every workspace. */
  permissionMode?: PermissionMode;
}

const silent = () => {};
const log = { info: silent, debug: silent, warn: silent, error: silent };
const settings = { loadSelectedModel: () => ({ provider: 'scripted', model: 'scripted/model', displayName: '' }) };

/**
 * Starts the engine beside a running agent server, as the host does. It has no hub, so the skills must be installed.
 */
export function startTestEngine({ folder, paths, configDir, access, permissionMode }: EngineOptions) {
  const sessions = new SessionApiClient({ getServiceInfo: () => access }, settings);
  const globalSse = new GlobalSSE(log);
  const workspace = (id: string) => ({ id, path: folder, workspaceType: 'local', permissionMode });
  const engine = createEngine({
    paths,
    configDir,
    sessions,
    globalSse,
    log,
    notifyDatabaseSetAside: silent,
    // The engine reads no other field of a workspace's record.
    workspaces: () => ({ getWorkspace: workspace }) as unknown as ReturnType<EngineNeeds['workspaces']>,
    ...({} as Pick<EngineNeeds, 'hub' | 'skillManager' | 'pages' | 'system'>),
  });
  globalSse.start(access);
  engine.lifecycle.startDigitalEmployee();
  return {
    sessions,
    /** Sends an action as a page does, and gives the reply. */
    ask: async <Name extends keyof DigitalEmployeeActions>(
      name: Name,
      ...params: ParamsOf<DigitalEmployeeActions[Name]>
    ): Promise<DigitalEmployeeActions[Name]['reply']> => {
      const [reply] = await engine.actions.emitWithReturn(name, ...params);
      if (!reply) throw new Error(`${name} has no handler`);
      return reply as DigitalEmployeeActions[Name]['reply'];
    },
    /** Runs what the engine does every 15 seconds. */
    tick: () => Promise.all([engine.recovery.recoverActiveSessions(), engine.requestFollowUp.syncMergeRequests()]),
    /** Reconnects the event stream, as the host does after it has restarted the agent server. */
    async listenAgain(): Promise<void> {
      globalSse.reconnect();
      await globalSse.settled();
    },
    stop() {
      globalSse.stop();
      engine.stop();
    },
  };
}
