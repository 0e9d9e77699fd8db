import { onTestFinished } from 'vitest';
import { freePort, RunningServer, type ServerSetUp } from './running-server.ts';

/** A server with its own folders that is not started yet. It is removed when the test ends. */
export async function preparedServer(setUp?: ServerSetUp): Promise<RunningServer> {
  const server = new RunningServer(await freePort(), setUp);
  onTestFinished(() => server.dispose());
  return server;
}

export async function startedServer(setUp?: ServerSetUp): Promise<RunningServer> {
  const server = await preparedServer(setUp);
  await server.start();
  return server;
}
