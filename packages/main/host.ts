import { readFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import { createDesktopShell } from '@velmor/desktop-shell';
import { serviceOrigins } from './core/base/service-origins.ts';
import { CHANNELS_FROM_PAGES, installPageBridge } from './core/channel/page-bridge.ts';
import { startFailureText } from './core/life-cycle/start-failure.ts';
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
  shell.on('second-instance', (start) => {
    // Its window would close at once, so the new process has to open one.
    if (quitHandlers.isEndingForGood()) start.preventDefault();
    // While the program still starts, its window is on the way already.
    else if (!deepLinks.handleArgv(start.argv) && windowsAllowed) mainWindow.bringForward();
  });
  quitHandlers.install();
  for (const argv of [process.argv, ...earlyStarts]) deepLinks.handleArgv(argv);
  await Promise.all([started, ready.prepare()]);

  ready.run();
  windowsAllowed = true;
  shell.on('activated', () => void mainWindow.bringForward());
}

/** Nobody sees the console of a program that was started from the desktop, so a window says it too. */
async function giveUp(error: unknown): Promise<never> {
  const text = startFailureText(error, shell.paths.userData);
  console.error(`[Main] ${text}`);
  await shell.showStartFailure('Velmor 无法启动', text).catch(() => undefined);
  return shell.exit(1);
}
