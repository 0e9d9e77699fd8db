import { once } from 'node:events';
import { connect, createServer } from 'node:net';

const LOOPBACK = '127.0.0.1';
const FIRST_PORT = Number(process.env.VELMOR_AGENT_PORT) || 8787;
const LAST_PORT = FIRST_PORT + 213;
const CONNECT_LIMIT_MS = 500;

/** The first port of the agent server's range, from `first` on, that nobody uses. */
export async function findFreePort(first = FIRST_PORT): Promise<number> {
  for (let port = first; port <= LAST_PORT; port++) {
    if (await isPortFree(port)) return port;
  }
  throw new Error(`No free port found in range ${FIRST_PORT}-${LAST_PORT}`);
}

/**
 * Also tries to connect, because some systems let us listen on loopback while another program listens on all addresses.
 */
export async function isPortFree(port: number): Promise<boolean> {
  return (await canListen(port)) && !(await somebodyAnswers(port));
}

function canListen(port: number): Promise<boolean> {
  return new Promise((resolve) => {
    // Close the connection of a client that connects at this moment: it would keep the server open.
    const server = createServer((socket) => socket.destroy());
    server.once('error', () => resolve(false));
    server.listen(port, LOOPBACK, () => server.close(() => resolve(true)));
  });
}

async function somebodyAnswers(port: number): Promise<boolean> {
  const socket = connect(port, LOOPBACK);
  try {
    await once(socket, 'connect', { signal: AbortSignal.timeout(CONNECT_LIMIT_MS) });
    return true;
  } catch {
    return false;
  } finally {
    socket.destroy();
  }
}
