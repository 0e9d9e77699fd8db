// npm start: installs what is missing, starts the local cloud and opens the program.
import { provideCloud, startHost } from './launch.mjs';
import { setUp } from './set-up.mjs';

await setUp();
const cloud = await provideCloud();
const host = startHost(cloud.settings);
for (const signal of /** @type {const} */ (['SIGINT', 'SIGTERM'])) process.on(signal, () => host.kill(signal));
host.on('exit', (code) => {
  cloud.stop();
  process.exitCode = code ?? 1;
});
