/*
 * Loads one page twice through a PageServer in front of a development server that destroys a
 * connection on its second request. Both loads give 200 only if the page server does not send the
 * second request over the first one's connection.
 */
import { once } from 'node:events';
import { createServer, get, type IncomingMessage } from 'node:http';
import type { AddressInfo, Socket } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import { APP_HOST, PageServer } from './page-server.ts';

test('a page loads although the development server closes its idle connections', async () => {
  const used = new Set<Socket>();
  const development = createServer(({ socket }, response) => {
    // The next request on the same connection arrives too late.
    if (used.has(socket)) socket.destroy();
    used.add(socket);
    response.end();
  }).listen(0, '127.0.0.1');
  await once(development, 'listening');
  const { port } = development.address() as AddressInfo;
  const pages = new PageServer({
    appFolder: '/',
    pagesUrl: `http://127.0.0.1:${port}/`,
    resolveFile: (address) => address,
    answerBlocking: async () => undefined,
  });
  onTestFinished(() => {
    pages.stop();
    development.close().closeAllConnections();
  });
  const options = {
    port: await pages.listen(),
    headers: { host: APP_HOST, cookie: `${pages.cookie.name}=${pages.cookie.value}` },
  };
  const load = async () => {
    const [response] = (await once(get(options), 'response')) as [IncomingMessage];
    // Without resume() nobody reads the body, and 'end' never comes.
    await once(response.resume(), 'end');
    return response.statusCode;
  };
  // The second load starts only after the first has ended, so an idle connection could be reused
  // by then.
  expect([await load(), await load()]).toEqual([200, 200]);
});
