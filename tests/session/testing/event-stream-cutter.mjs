// Preloaded into the host. SIGUSR2 breaks its connection to the agent server's event stream, as a network fault does.
import { subscribe } from 'node:diagnostics_channel';

/** @type {import('node:http').ClientRequest | undefined} */
let stream;
subscribe('http.client.request.start', (message) => {
  const { request } = /** @type {{ request: import('node:http').ClientRequest }} */ (message);
  if (request.path === '/zarn/global/event') stream = request;
});
process.on('SIGUSR2', () => stream?.socket?.destroy());
