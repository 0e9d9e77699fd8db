import { join, relative } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { type Plugin, type RolldownOptions, rolldown } from 'rolldown';
import { build as buildPages } from 'vite';
import { RunningCloud } from '../../platform/cloud/testing/running-cloud.ts';
import bundles from '../../rolldown.config.ts';
import { type Figure, median, ratio } from '../../scripts/figure.ts';
import { until } from '../../shared/testing/until.ts';
import { HostProcess, RunningProgram } from '../testing/running-program.ts';
import { TestHome } from '../testing/test-home.ts';
import { PackedVersions } from './testing/packed-versions.ts';

const ROOT = fileURLToPath(new URL('../..', import.meta.url));
const RUNS = 15;
/** These runs fill the profile's caches. */
const WARM_UP_RUNS = 2;
/** The test driver connects only after the start, because it would slow it down. */
const SETTLE_MS = 3000;
const GOAL = { atMost: 1.05 };

/** The files through which the rest of the program uses these modules, with a replacement for each. */
const EMPTIED: Record<string, string> = {
  'packages/main/core/updater/updater-actions.ts': emptyFunctions('registerUpdaterActions'),
  'packages/main/core/maintenance/maintenance-actions.ts': emptyFunctions(
    'registerCleanupActions',
    'registerFeedbackAction',
  ),
  'packages/main/tools/register-office.ts': emptyFunctions('registerOffice'),
  'pages/settings/account/user-info.tsx': emptyFunctions('UserInfo'),
  'pages/settings/updates/update-button.tsx': emptyFunctions('UpdateButton'),
  'pages/settings/workspace/settings-dialog.tsx': `export const EMPLOYEES_TAB = ''; ${emptyFunctions('SettingsDialog')}`,
  'pages/settings/routes.tsx': `export const openPlatformRoute = { path: '/open', element: null };`,
  'pages/app/analytics-route-tracker.tsx': emptyFunctions('AnalyticsRouteTracker'),
  'pages/shell/host/analytics/tracker-client.ts': emptyFunctions('publishAnalyticsDebugging', 'trackEvent'),
};

/** Records in the page when the work area is first shown with a running agent server. */
const NOTE_READY = `new MutationObserver((_, observer) => {
  if (!document.querySelector('[data-service-status="ready"]')) return;
  observer.disconnect();
  requestAnimationFrame(() => (globalThis.readyAt = Date.now()));
}).observe(document, { subtree: true, childList: true, attributeFilter: ['data-service-status'] });`;

export const title = 'The start with and without settings, updates, diagnostics, analytics and office add-ins';

export async function* measure(): AsyncIterable<Figure> {
  const cloud = await RunningCloud.start();
  const packed = await PackedVersions.pack('');
  const [ours, bare] = [new Installation(cloud), new Installation(cloud)];
  try {
    await ours.install(packed, []);
    await bare.install(packed, Object.keys(EMPTIED));
    for (let run = 0; run < WARM_UP_RUNS + RUNS; run += 1) {
      // The order alternates, so that neither version always starts after the other's shutdown.
      for (const side of run % 2 === 0 ? [ours, bare] : [bare, ours]) await side.timeStart();
    }
  } finally {
    await Promise.all([cloud.stop(), packed.remove(), ours.home.remove(), bare.home.remove()]);
  }
  const compared = (first: number[], second: number[]) => ({ ours: median(first), bare: median(second), unit: 'ms' });
  const everyOther = (rest: number) => bare.timesMs().filter((_, index) => index % 2 === rest);
  yield ratio('start to the ready work area', compared(ours.timesMs(), bare.timesMs()), GOAL);
  // On a busy machine the noise is as large as the allowed difference, and the figure above proves nothing.
  yield ratio('noise: half the runs of one build, against the rest', compared(everyOther(0), everyOther(1)));
}

/** A packed version with a build of its own, and a signed-in user. */
class Installation {
  readonly home = new TestHome();
  private launcher = '';
  private readonly samples: number[] = [];

  constructor(private readonly cloud: RunningCloud) {}

  async install(packed: PackedVersions, emptied: string[]): Promise<void> {
    const root = await packed.install(join(this.home.folder, 'apps'));
    this.launcher = join(root, 'velmor');
    await buildWithout(emptied, join(root, 'current/packages/main'));
    const program = await RunningProgram.start({ home: this.home, cloud: this.cloud, launcher: this.launcher });
    await program.signIn().finally(() => program.stop());
  }

  async timeStart(): Promise<void> {
    const { home, cloud, launcher } = this;
    await until('the processes of the last run to end', () => home.processes().length === 0);
    const startedAt = Date.now();
    const host = new HostProcess({ home, cloud, launcher, environment: { VELMOR_DEBUG_PORT: '0' } });
    await pause(SETTLE_MS);
    const program = await RunningProgram.attach(host, { home, cloud });
    try {
      const readyAt = await until('the work area', () => program.page.evaluate<number>('globalThis.readyAt'));
      this.samples.push(readyAt - startedAt);
    } finally {
      await program.stop();
    }
  }

  timesMs(): number[] {
    return this.samples.slice(WARM_UP_RUNS);
  }
}

/** Builds host and pages as the product's own build does, into the app folder of an installation. */
async function buildWithout(files: string[], appFolder: string): Promise<void> {
  const remaining = new Set(files);
  const emptying = {
    name: 'empty-modules',
    load(id: string) {
      const file = relative(ROOT, id);
      remaining.delete(file);
      return files.includes(file) ? EMPTIED[file] : undefined;
    },
  } satisfies Plugin;

  const host: RolldownOptions | undefined = bundles[0];
  const bundle = await rolldown({ ...host, cwd: ROOT, plugins: [emptying, host?.plugins] });
  await bundle.write({ ...host?.output, dir: join(appFolder, 'build') });
  await bundle.close();
  await buildPages({
    configFile: join(ROOT, 'pages/vite.config.ts'),
    logLevel: 'error',
    plugins: [emptying, { name: 'note-ready', transformIndexHtml: () => [{ tag: 'script', children: NOTE_READY }] }],
    build: { outDir: join(appFolder, 'dist') },
  });
  // Otherwise a renamed file would stay in both builds, and they would seem equal.
  if (remaining.size > 0) throw new Error(`No longer part of the build: ${[...remaining].join(', ')}`);
}

function emptyFunctions(...names: string[]): string {
  return names.map((name) => `export function ${name}() {}`).join('\n');
}
