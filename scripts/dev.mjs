// npm run dev: runs the program from its sources. A changed page is replaced in the open window and keeps its state;
// a change to the host or to the agent server restarts the host.
import { once } from 'node:events';
import { createConnection } from 'node:net';
import { join } from 'node:path';
import { provideCloud, startHost } from './launch.mjs';
import { forgetBuild, installPackages, installSystemPackages, root } from './set-up.mjs';

const PAGES_PORT = 18_611;

process.env.NODE_ENV = 'development';
process.chdir(root);
// Tried first, because the set-up can take a while.
if (await isTaken(PAGES_PORT)) {
  console.error(`npm run dev runs already, perhaps in another checkout: port ${PAGES_PORT} is taken.`);
  process.exit(1);
}
await installPackages();
installSystemPackages(false);
// Imported only now: on a fresh clone the set-up has just installed them.
const { createServer, runnerImport } = await import('vite');
const { watch } = await import('rolldown');

/** @type {Awaited<ReturnType<typeof provideCloud>> | undefined} */
let cloud;
const pages = await servePages();
const { module: bundles } = await runnerImport(join(root, 'rolldown.config.ts'));
console.log('Building …');
const watcher = watch(/** @type {{ default: import('rolldown').WatchOptions[] }} */ (bundles).default);

/** @type {import('node:child_process').ChildProcess | undefined} */
let host;
let restarts = Promise.resolve();
let buildFailed = false;

watcher.on('event', async (event) => {
  if (event.code === 'START') {
    buildFailed = false;
    forgetBuild();
  }
  if (event.code === 'BUNDLE_END') await event.result.close();
  if (event.code === 'ERROR') {
    buildFailed = true;
    console.error(event.error.message);
  }
  if (event.code === 'END' && !buildFailed) restarts = restarts.then(restart);
});
// Vite's own listener would end this process before the host and the cloud have ended.
process.removeAllListeners('SIGTERM');
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => void end());

/** @param {number} port */
async function isTaken(port) {
  const connection = createConnection(port, '127.0.0.1');
  try {
    await once(connection, 'connect');
    return true;
  } catch {
    return false;
  } finally {
    connection.destroy();
  }
}

async function servePages() {
  const server = await createServer({
    root: join(root, 'pages'),
    clearScreen: false,
    // The window loads the pages through the shell's page server, and their updates directly.
    server: {
      host: '127.0.0.1',
      port: PAGES_PORT,
      strictPort: true,
      hmr: { host: '127.0.0.1', clientPort: PAGES_PORT },
    },
  });
  await server.listen();
  return server;
}

async function restart() {
  if (cloud) await cloud.renew();
  // Its program exists only after the first build.
  else cloud = await provideCloud();
  await restartHost(cloud.settings);
}

/** @param {NodeJS.ProcessEnv} settings */
async function restartHost(settings) {
  if (host) console.log('Restarting the host …');
  await stopHost();
  const started = startHost({ ...settings, VELMOR_PAGES_URL: pages.resolvedUrls?.local[0] });
  host = started;
  started.on('exit', (code) => {
    if (host !== started) return;
    if (code === 0) void end();
    else console.error('The host has ended with an error. It starts again with the next change.');
  });
}

async function stopHost() {
  const running = host;
  host = undefined;
  if (running?.kill('SIGTERM')) await once(running, 'exit');
}

async function end() {
  await watcher.close();
  await restarts;
  await Promise.all([stopHost(), pages.close()]);
  cloud?.stop();
  process.exit(0);
}
