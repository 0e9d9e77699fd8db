import { readFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import { createDesktopShell } from '@velmor/desktop-shell';
import { messageOf } from './core/base/error-message.ts';
import { serviceOrigins } from './core/base/service-origins.ts';
import { CHANNELS_FROM_PAGES, installPageBridge } from './core/channel/page-bridge.ts';
import type { Host } from './core/register.ts';

// What the entry script loads. The paths hold for the built file, one folder below the app's.
const appFolder = fileURLToPath(new URL('..', import.meta.url));
const { version } = JSON.parse(readFileSync(new URL('../../../package.json', import.meta.url), 'utf8')) as {
  version: string;
};

const shell = createDesktopShell({
  name: 'Velmor',
  version,
  appFolder,
  pagesUrl: process.env.NODE_ENV === 'development' ? process.env.VELMOR_PAGES_URL : undefined,
  bridge: installPageBridge.toString(),
  bridgeSettings: { MCP_API_PREFIX: serviceOrigins().mcpApi },
  channelsFromPages: CHANNELS_FROM_PAGES,
});

// Before the modules exist: their clean-up would stop what belongs to the copy that goes on.
if (!(await shell.requestSingleInstanceLock().catch(giveUp))) shell.quit();

const earlyStarts: string[][] = [];
const stopCollecting = shell.on('second-instance', ({ argv }) => earlyStarts.push(argv));
const started = shell.start().catch(giveUp);
// A file of its own, read while the browser starts: reading it takes a third as long as that.
const { registerModules } = await import('./entry.ts');
stopCollecting();
run(registerModules(shell)).catch(giveUp);

async function run({ deepLinks, mainWindow, ready, quitHandlers }: Host): Promise<void> {
  let windowsAllowed = false;
  shell.on('open-url', (event) => {
    event.preventDefault();
    deepLinks.handleUrl(event.url);
  });
  shell.on('second-instance', ({ argv }) => {
    // While the program still starts, its window is on the way already.
    if (!deepLinks.handleArgv(argv) && windowsAllowed) mainWindow.bringForward();
  });
  quitHandlers.install();
  for (const argv of [process.argv, ...earlyStarts]) deepLinks.handleArgv(argv);
  await Promise.all([started, ready.prepare()]);

  ready.run();
  windowsAllowed = true;
  shell.on('activated', () => void mainWindow.bringForward());
}

/** Without windows there is nothing to keep running, and nowhere else to say why. */
function giveUp(error: unknown): never {
  console.error(`[Main] ${messageOf(error)}`);
  return shell.exit(1);
}
