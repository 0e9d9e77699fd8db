// Preloaded into the host. SIGUSR2 breaks the host's connection to the agent server's event stream, like a network
// failure.
import { subscribe } from 'node:diagnostics_channel';

/** @type {import('node:http').ClientRequest | undefined} */
let stream;
subscribe('http.client.request.start', (message) => {
  const { request } = /** @type {{ request: import('node:http').ClientRequest }} */ (message);
  if (request.path === '/zarn/global/event') stream = request;
});
process.on('SIGUSR2', () => stream?.socket?.destroy());
