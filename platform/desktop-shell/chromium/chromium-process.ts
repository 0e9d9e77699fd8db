import { type ChildProcess, spawn } from 'node:child_process';
import { constants } from 'node:fs';
import { delimiter, join } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import { mayAccess } from '@velmor/shared/may-access';
import { ProtocolClient } from './protocol-client.ts';

const NAMES = ['chromium', 'chromium-browser', 'google-chrome-stable', 'google-chrome'];

const UNWANTED_FEATURES = [
  // Each of these features keeps a process ready for a page that is never opened here.
  'SpareRendererForSitePerProcess',
  'WebUIOmniboxPopup',
  'WebUIOmniboxAimPopup',
  // A page that comes back from this cache also raises no event for its document, which the views rely on.
  'BackForwardCache',
  // Pages of one site would share a process, and an endless loop in one would stop them all.
  'ProcessPerSiteUpToMainFrameThreshold',
  // The profile must outlive the last window.
  'DestroyProfileOnBrowserClose',
  // And these make offers, or fetch what they need for them.
  'Translate',
  'OptimizationHints',
  'AutofillServerCommunication',
  // Asks an outside host for the time at every start.
  'NetworkTimeServiceQuerying',
];

/** Switches for both browsers: no questions, no offers, and no network traffic of their own. */
const QUIET_SWITCHES = [
  '--no-first-run',
  '--no-default-browser-check',
  '--disable-background-networking',
  '--disable-component-update',
  // Some components are requested on demand even so.
  '--component-updater=url-source=about:blank',
  // The browser asks its vendor's account service who is signed in. It refuses to connect to this port.
  '--gaia-url=http://127.0.0.1:1',
  '--disable-default-apps',
  '--disable-sync',
  '--disable-breakpad',
  '--disable-client-side-phishing-detection',
  '--disable-search-engine-choice-screen',
  '--disable-infobars',
  '--disable-session-crashed-bubble',
  '--hide-crash-restore-bubble',
  '--metrics-recording-only',
  '--password-store=basic',
  '--use-mock-keychain',
  '--disable-extensions',
  '--disable-component-extensions-with-background-pages',
  '--disable-hang-monitor',
  '--disable-gpu',
  `--disable-features=${UNWANTED_FEATURES.join(',')}`,
];

interface ChromiumOptions {
  /** The folder of the browser's profile; one running browser per folder. */
  profileFolder: string;
  switches: string[];
  environment?: NodeJS.ProcessEnv;
}

export interface BrowserEnd {
  exitCode: number | null;
  signal: NodeJS.Signals | null;
}

export interface ChromiumProcess {
  readonly client: ProtocolClient;
  readonly process: ChildProcess;
  /** Resolves when the process has ended, also when it could not be started. */
  readonly ended: Promise<BrowserEnd>;
}

/** Finds the installed browser: the one in the setting `VELMOR_CHROMIUM`, else the first known name on the PATH. */
export function findChromium(): string {
  const chosen = process.env.VELMOR_CHROMIUM;
  if (chosen) {
    if (mayAccess(chosen, constants.X_OK)) return chosen;
    throw new Error(`VELMOR_CHROMIUM names "${chosen}", which is no program that can be started.`);
  }
  const folders = (process.env.PATH ?? '').split(delimiter).filter((folder) => folder !== '');
  for (const name of NAMES) {
    const found = folders.map((folder) => join(folder, name)).find((path) => mayAccess(path, constants.X_OK));
    if (found) return found;
  }
  throw new Error('Chromium was not found. Install the package "chromium", or name the program in VELMOR_CHROMIUM.');
}

/** The command line's beginning for every browser of ours; `VELMOR_CHROMIUM_FLAGS` adds switches of the machine. */
export function chromiumArguments({ profileFolder, switches }: ChromiumOptions): string[] {
  const fromMachine = (process.env.VELMOR_CHROMIUM_FLAGS ?? '').split(/\s+/).filter((flag) => flag !== '');
  return [...QUIET_SWITCHES, ...fromMachine, `--user-data-dir=${profileFolder}`, ...switches];
}

/**
 * Starts a browser that only this process can steer and that ends with it, however it ends: the browser leaves as soon
 * as its pipes close.
 */
export function startChromium(options: ChromiumOptions): ChromiumProcess {
  const child = spawn(findChromium(), ['--remote-debugging-pipe', ...chromiumArguments(options)], {
    env: options.environment,
    // The browser's own output is useless for a user of the program.
    stdio: ['ignore', 'ignore', process.env.VELMOR_CHROMIUM_LOG ? 'inherit' : 'ignore', 'pipe', 'pipe'],
  });
  const ended = new Promise<BrowserEnd>((resolve) => {
    child.once('exit', (exitCode, signal) => resolve({ exitCode, signal }));
    child.once('error', () => resolve({ exitCode: null, signal: null }));
  });
  const client = new ProtocolClient(child.stdio[4] as Readable, child.stdio[3] as Writable);
  return { client, process: child, ended };
}
