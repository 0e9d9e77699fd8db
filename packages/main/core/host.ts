import { readFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import { createDesktopShell, type DesktopShell } from '@velmor/desktop-shell';
import { serviceOrigins } from '../agent-config/service-origins.ts';
import { type Host, registerModules } from './entry.ts';
import { messageOf } from './error-message.ts';
import { CHANNELS_FROM_PAGES, installPageBridge } from './page-bridge.ts';

// The whole program in one file, which the entry script loads. The paths hold for that file, one folder below the app's.
const appFolder = fileURLToPath(new URL('..', import.meta.url));
const { version } = JSON.parse(readFileSync(new URL('../../../package.json', import.meta.url), 'utf8')) as {
  version: string;
};

const shell = createDesktopShell({
  name: 'Velmor',
  version,
  appFolder,
  bridge: installPageBridge.toString(),
  bridgeSettings: { MCP_API_PREFIX: serviceOrigins().mcpApi },
  channelsFromPages: CHANNELS_FROM_PAGES,
});

run(shell, registerModules(shell)).catch((error) => {
  // Without windows there is nothing to keep running, and nowhere else to say why.
  console.error(`[Main] ${messageOf(error)}`);
  shell.exit(1);
});

async function run(shell: DesktopShell, { deepLinks, mainWindow, ready, quitHandlers }: Host): Promise<void> {
  let windowsAllowed = false;
  shell.on('open-url', (event) => {
    event.preventDefault();
    deepLinks.handleUrl(event.url);
  });
  shell.on('second-instance', ({ argv }) => {
    // While the program still starts, its window is on the way already.
    if (!deepLinks.handleArgv(argv) && windowsAllowed) mainWindow.bringForward();
  });

  if (!(await shell.requestSingleInstanceLock())) {
    // Before the quit handlers exist: their clean-up would stop what belongs to the copy that goes on.
    shell.quit();
    return;
  }
  quitHandlers.install();
  deepLinks.handleArgv(process.argv);
  await Promise.all([shell.start(), ready.prepare()]);

  ready.run();
  windowsAllowed = true;
  shell.on('activated', () => void mainWindow.bringForward());
}
