/*
 * Builds the account, its stores and the action handlers on one home folder, so that a test can
 * drive them through `call` and read what reached the main window through `messages`. Settings and
 * log come first, the account is built on them, and the handlers are registered last on the same
 * dispatcher that the account received. The server consists of mocks, so a test can check what was
 * asked of it. The functions below collect log text and write or read files.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { vi } from 'vitest';
import { type Logger, serializeLogValue } from '../../core/base/host-logger.ts';
import { ActionDispatcher } from '../../core/channel/action-dispatcher.ts';
import { PageAddressing } from '../../core/channel/page-addressing.ts';
import { AppSettings } from '../../core/storage/app-settings.ts';
import { KeyValueStore } from '../../core/storage/key-value-store.ts';
import { actionCaller } from '../../core/testing/action-caller.ts';
import { testFolder } from '../../core/testing/test-folder.ts';
import { TestWindow } from '../../core/testing/test-window.ts';
import { createAccount } from '../account-services.ts';
import { registerPlexaActions } from '../cloud/plexa-account-api.ts';
import { registerModelSettingsActions } from '../model-settings/model-settings-actions.ts';

/**
 * Two levels up from `packages/main/agent-config/testing/`, which is `packages/main/`. Moving this
 * module to another depth changes the result.
 */
export const APP_FOLDER = fileURLToPath(new URL('../..', import.meta.url));
/** Nothing listens there. */
export const NO_NETWORK = 'http://127.0.0.1:2';

export type TestHost = ReturnType<typeof testHost>;

/** This folder's modules, all real, in a home that goes with the test. The same home again is a restart. */
export function testHost({ home = testFolder(), cloud = NO_NETWORK, app = APP_FOLDER, version = '2.0.0' } = {}) {
  const userDataFolder = join(home, 'data');
  const paths = { app, home, userData: userDataFolder, executable: process.execPath };
  const installation = { packaged: false, version, paths };
  const log = testLog();
  const window = new TestWindow();
  const previewWindow = new TestWindow();
  // The preview comes first, so code that merely takes the first window does not reach the one
  // that `messages` reads.
  const windows = { all: () => [previewWindow, window] };
  const actions = new ActionDispatcher();

  const settings = new AppSettings(new KeyValueStore(userDataFolder, 'work-settings', log), log);
  const shell = { ...installation, windows };
  const account = createAccount(
    { shell, mainWindow: { current: window }, actions, settings, log },
    { VELMOR_CLOUD_ORIGIN: cloud },
  );
  const { cloudApi, userManager: users, secrets, catalog, providers, plexaAccount, routerKey, injector } = account;
  const stores = { settings, secrets, catalog, providers, log };
  // `restarted` is a promise inside the awaited result, so a caller can go on before the restart
  // is over. Here it is already fulfilled.
  const server = {
    isRunning: vi.fn(() => true),
    refreshEnvironment: vi.fn(async () => ({ postponed: false, restarted: Promise.resolve(true) })),
    writeGlobalZarnConfigIfChanged: vi.fn(),
    syncImageAgentModelConfig: vi.fn(async () => true),
  };
  const pages = new PageAddressing(windows, () => window, log);
  const sidecarEnv = () => ({ PATH: process.env.PATH });
  const buildDefaultConfig = () => injector.buildConfig();
  const parts = { ...stores, plexaAccount, routerKey, buildDefaultConfig, server, pages, installation, sidecarEnv };
  registerModelSettingsActions(actions, parts);
  registerPlexaActions(actions, plexaAccount);
  // Registered after the account exists, because the handler uses its `routerKey`. Nothing is
  // provisioned until this event is dispatched.
  actions.on('user:loggedIn', () => routerKey.autoProvisionPlexaKey());

  const call = actionCaller(actions);
  // Read anew at each call, so it includes messages sent since the last one. Those to
  // `previewWindow` are not in it.
  const messages = () => window.page.sent.map(({ data }) => data);
  return {
    ...stores,
    home,
    userDataFolder,
    cloudApi,
    routerKey,
    users,
    injector,
    server,
    window,
    previewWindow,
    call,
    messages,
  };
}

export function testLog(): Logger & { text: string } {
  const write = (...values: unknown[]) => {
    // `log` is declared below, which works because `write` runs only after `testLog` has assigned
    // it.
    log.text += `${values.map(serializeLogValue).join(' ')}\n`;
  };
  // All four levels go into the same text without a mark, so a test can check the wording but not
  // the level.
  const log = { text: '', info: write, warn: write, error: write, debug: write };
  return log;
}

/** Anything but a text is written as JSON. */
export function writeFiles(folder: string, files: Record<string, unknown>): string {
  // A name may contain folders: `config/a.json` first makes `config`.
  for (const [name, content] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, name)), { recursive: true });
    // A text goes in unchanged, which lets a test write broken JSON. `undefined` has no JSON form
    // and makes the write throw.
    writeFileSync(join(folder, name), typeof content === 'string' ? content : JSON.stringify(content));
  }
  return folder;
}

export function readText(...path: string[]): string {
  return readFileSync(join(...path), 'utf8');
}

export function readJson(...path: string[]) {
  return JSON.parse(readText(...path));
}
