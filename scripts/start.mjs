// npm start: installs what is missing, starts the local cloud and opens the program.
import { homedir } from 'node:os';
import { join } from 'node:path';
import { applicationDataFolder, showRunningProgram } from '../platform/desktop-shell/instance-socket.mjs';
import { provideCloud, startHost } from './launch.mjs';
import { setUp } from './set-up.mjs';

// A running program still loads files of its build, and breaks when they are replaced.
if (await showRunningProgram(join(applicationDataFolder(homedir()), 'Velmor'), process.argv)) {
  console.log('Quit Velmor, then run npm start again for the new version');
} else await start();

async function start() {
  await setUp();
  const cloud = await provideCloud();
  const host = startHost(cloud.settings);
  for (const signal of /** @type {const} */ (['SIGINT', 'SIGTERM'])) process.on(signal, () => host.kill(signal));
  host.on('exit', (code) => {
    cloud.stop();
    process.exitCode = code ?? 1;
  });
}
