import { once } from 'node:events';
import { join } from 'node:path';
import { createConfigurationSource } from './configuration/configuration-source.ts';
import { CredentialStore } from './credentials/credential-store.ts';
import { secretValues } from './environment/child-environment.ts';
import { agentFolders } from './environment/server-environment.ts';
import { readServerSettings } from './environment/server-settings.ts';
import { EventHub } from './events/event-hub.ts';
import { SessionJournal } from './events/session-journal.ts';
import { EventStreams } from './http/event-streams.ts';
import { createHttpServer } from './http/http-server.ts';
import type { Engine } from './http/server-parts.ts';
import { workspaceIdOf } from './identifiers.ts';
import { LineLog } from './log/line-log.ts';
import { ChildRegister } from './processes/child-register.ts';
import { openOrBeginAnew } from './store/database.ts';
import { settleInterruptedRuns } from './store/interrupted-runs.ts';
import { SessionStore } from './store/session-store.ts';
import { atMost } from './waiting.ts';
import { WorkspaceRegistry } from './workspaces/workspace-registry.ts';

// The host knows its server by the first word that `ps` shows, which would be "node".
process.title = process.argv[1] ?? process.title;

/** The host kills five seconds after it has asked for the stop. Each step gets its share, and the rest is reserve. */
const STOP_RUNS_MS = 2500;
const STOP_OTHERS_MS = 1500;

const variables = { ...process.env };
const folders = agentFolders(variables);
const log = new LineLog(join(folders.data, 'log'), process.stdout, secretValues(variables));

logProcessTrouble();
try {
  await serve();
} catch (error) {
  // The host reads this text: an invalid configuration in it starts the repair.
  console.error(log.withoutSecrets(error instanceof Error ? error.message : String(error)));
  process.exit(1);
}

async function serve(): Promise<void> {
  const settings = readServerSettings(process.argv.slice(2), variables);
  const children = new ChildRegister(join(folders.server, 'children'), log);
  process.once('exit', () => children.endAll());
  const orphans = children.endOrphans();
  const credentials = new CredentialStore(variables);
  openOrBeginAnew(credentials.path, () => credentials.create(), log);

  const configuration = createConfigurationSource({ folders, variables, log });
  await configuration.load({ workspace: settings.workspace, run: settings.workspace });

  const workspaces = new WorkspaceRegistry(join(folders.server, 'workspaces.json'), settings, log);
  const sessionFile = join(folders.data, 'sessions.db');
  const store = openOrBeginAnew(sessionFile, () => new SessionStore(sessionFile), log);
  const hub = new EventHub();
  const journal = new SessionJournal(store, hub, log);
  const streams = new EventStreams(hub, log);

  let startedEngine: Promise<Engine> | undefined;
  const engine = () => {
    startedEngine ??= import('./engine.ts').then(({ createEngine }) =>
      createEngine({ folders, variables, log, children, configuration, store, journal, workspaces }),
    );
    return startedEngine;
  };

  const stopping = new AbortController();
  const parts = { settings, log, workspaces, store, journal, streams, configuration, engine };
  const server = createHttpServer({ ...parts, stopping: stopping.signal });
  await once(server.listen(settings.port, settings.host), 'listening');
  // Do this after the port was opened and before the first request: another server on the port might still execute
  // these runs.
  const interrupted = settleInterruptedRuns(store);
  // The host waits for this line before it sends anything to the port.
  log.info('server', `Listening on ${settings.host}:${settings.port}`);
  if (interrupted + orphans > 0) {
    log.warn('server', `The last server ended abruptly; runs closed: ${interrupted}, programs ended: ${orphans}`);
  }

  for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP']) process.on(signal, () => stopping.abort());
  await once(stopping.signal, 'abort');

  // Read the folders first, because a run that does not end in time must still be reported to its folder.
  const busyFolders = new Set(store.openRuns().flatMap((id) => store.workspaceOf(id)?.directory ?? []));
  await stopWithin(STOP_RUNS_MS, [startedEngine?.then(({ runs }) => runs.stop())]);
  journal.close();
  for (const directory of busyFolders) {
    const payload = { type: 'server.instance.disposed', properties: { directory } } as const;
    hub.send({ workspaceID: workspaceIdOf(directory), envelope: { directory, payload } });
  }
  await stopWithin(STOP_OTHERS_MS, [streams.close(), startedEngine?.then(({ mcp }) => mcp.stop())]);
  store.close();
  log.info('server', 'Stopped');
  process.exit(0);
}

/** A step of the stop that fails or hangs must not keep the next from being done. */
async function stopWithin(ms: number, steps: (Promise<unknown> | undefined)[]): Promise<void> {
  const done = steps.map((step) => step?.catch((error) => log.error('server', `While stopping: ${traceOf(error)}`)));
  await atMost(ms, Promise.all(done));
}

/** Standard error is for the one text that explains a failed start; the host takes each line on it for a warning. */
function logProcessTrouble(): void {
  process.removeAllListeners('warning');
  process.on('warning', (warning) => log.warn('node', warning.message));
  // One forgotten promise in a library is no reason to end everybody's runs.
  process.on('unhandledRejection', (reason) => log.error('server', `Unhandled rejection: ${traceOf(reason)}`));
  process.on('uncaughtException', (error) => {
    log.error('server', `Crashed: ${traceOf(error)}`);
    process.exit(1);
  });
  // The host has died and taken its end of the pipe along. The log file still gets every line.
  process.stdout.on('error', () => undefined);
}

function traceOf(error: unknown): string {
  return (error instanceof Error && error.stack) || String(error);
}
