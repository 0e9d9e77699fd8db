/*
 * Opens a real listener on each address and asks `isPortOfUser` about its port while it is open
 * and after it has closed.
 */
import { once } from 'node:events';
import { type AddressInfo, createServer } from 'node:net';
import { expect, test } from 'vitest';
import { isPortOfUser } from './port-owner.mjs';

test.each(['127.0.0.1', '0.0.0.0', '::'])('a port on %s belongs to the user who listens there', async (host) => {
  const server = createServer();
  // Port 0 lets the system pick a free port, read back below.
  await once(server.listen(0, host), 'listening');
  const { port } = server.address() as AddressInfo;
  const anotherUser = Number(process.getuid?.()) + 1;
  expect([isPortOfUser(port), isPortOfUser(port, anotherUser)]).toEqual([true, false]);

  await once(server.close(), 'close');
  expect(isPortOfUser(port)).toBe(false);
});
