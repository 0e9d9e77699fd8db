/*
 * Sends page views, events and the user's traits to Umami, whose script it adds to the page on
 * first need. Each call becomes a task in a queue, and enqueue then asks loadTracker to load the
 * script or, if the tracker is already there, to run the queue at once. A failed load empties the
 * queue and clears the way for another attempt by the next call. Data is filtered before it is
 * queued, and beforeSend filters the payload once more just before the tracker sends it.
 */
import { isRecord } from '@velmor/shared/is-record';
import { rendererLogger } from '../page-logger.ts';
import { analyticsConfig } from './analytics-config.ts';
import {
  type AnalyticsProperties,
  filterAnalyticsProperties,
  isUntrackedRoute,
  normalizeAnalyticsRoute,
} from './analytics-filters.ts';
import { addLocalEvent, clearLocalEvents, getAnalyticsDeviceId, getLocalEvents } from './analytics-storage.ts';

type Payload = Record<string, unknown>;

interface Tracker {
  identify(id: string, data: AnalyticsProperties): void;
  track(name: string, data: AnalyticsProperties): void;
  track(modify: (payload: Payload) => Payload): void;
}

type Task = (tracker: Tracker) => void;

declare global {
  /** Published by the tracker script. */
  var umami: Tracker | undefined;
}

const SCRIPT_ID = 'velmor-umami-tracker';
const BEFORE_SEND_HOOK = '__velmorUmamiBeforeSend';
const MAX_WAITING_TASKS = 100;
const MAX_NAME_LENGTH = 50;

const waiting: Task[] = [];
/**
 * Calls made during a load share this promise, so the script is added once. Only a failure resets
 * it.
 */
let loading: Promise<void> | undefined;
/**
 * Added to each event. The visitor's values hold until identifyUser replaces them.
 */
let traits: AnalyticsProperties = { auth_state: 'visitor', account_type: 'visitor' };

/** Loads the script once, and runs the tasks that have waited for it. Never fails. */
export async function loadTracker(): Promise<void> {
  if (!analyticsConfig().enabled) return;
  if (globalThis.umami) return flush();
  // After a failure, the element has to go as well: loadScript would find it by its id and wait
  // for events that have already fired.
  loading ??= loadScript().then(flush, () => {
    waiting.length = 0;
    loading = undefined;
    document.getElementById(SCRIPT_ID)?.remove();
    rendererLogger.error('Failed to load Umami tracker', analyticsConfig().scriptUrl);
  });
  return loading;
}

export function identifyUser(isVisitor: boolean): void {
  const platform = navigator.platform.toLowerCase();
  // "MacIntel" gives "macos", "Win32" gives "windows" and "Linux x86_64" gives "linux". Any other
  // platform is reported under its own name in lower case, an empty one as "unknown".
  const os = platform.includes('mac') ? 'macos' : platform.includes('win') ? 'windows' : /linux/.exec(platform)?.[0];
  traits = {
    auth_state: isVisitor ? 'visitor' : 'logged_in',
    account_type: isVisitor ? 'visitor' : 'registered',
    login_method: isVisitor ? 'device' : 'sms',
    platform: 'desktop',
    os: os || platform || 'unknown',
    locale: navigator.language || 'unknown',
  };
  const data = filterAnalyticsProperties(traits);
  // The device id is read, and if need be created, when the task runs. With analytics disabled,
  // nothing is therefore stored.
  enqueue((tracker) => tracker.identify(getAnalyticsDeviceId(), data));
}

export function trackPageView(route: string, title?: string): void {
  if (isUntrackedRoute(route)) return;
  const page = { hostname: analyticsConfig().hostname, url: normalizeAnalyticsRoute(route) };
  // The page's fields come after the payload's to override them. Host name and route are fixed at
  // the time of the call, whereas a missing title is read when the tracker asks for the payload.
  enqueue((tracker) => tracker.track((payload) => ({ ...payload, ...page, title: title ?? document.title })));
}

export function trackEvent(name: string, properties: AnalyticsProperties = {}): void {
  if (isUntrackedRoute()) return;
  const event = name.slice(0, MAX_NAME_LENGTH);
  // The traits come last, so a property of the same name cannot replace them. They are copied now,
  // and a later sign-in does not change an event that is still waiting.
  const data = filterAnalyticsProperties({ ...properties, ...traits });
  if (analyticsConfig().debug) addLocalEvent(event, data);
  enqueue((tracker) => tracker.track(event, data));
}

/** For the developer's console. */
export function publishAnalyticsDebugging(): void {
  const sendTestEvent = () => trackEvent('manual_test_event', { test: true });
  Object.assign(globalThis, { sendTestEvent, analyticsConfig, getLocalEvents, clearLocalEvents });
}

function enqueue(task: Task): void {
  if (!analyticsConfig().enabled) return;
  // A full queue turns away the newest task and keeps the oldest. The push must come before
  // loadTracker, which runs the queue within this call if the tracker is there.
  if (waiting.length < MAX_WAITING_TASKS) waiting.push(task);
  void loadTracker();
}

function flush(): void {
  const tracker = globalThis.umami;
  if (!tracker) return;
  // Emptying the queue before the first task runs keeps a nested flush from running the same tasks
  // again.
  for (const task of waiting.splice(0)) {
    try {
      task(tracker);
    } catch (error) {
      rendererLogger.error('Umami analytics task failed', error);
    }
  }
}

function loadScript(): Promise<unknown> {
  // The script runs beside the bridge to the host, with access to the user's files: only the reviewed one may.
  if (!analyticsConfig().scriptIntegrity) return Promise.reject(new Error('The build names no integrity hash.'));
  // The script is told only the name of this function, so it has to be a global before the script
  // runs.
  Object.assign(globalThis, { [BEFORE_SEND_HOOK]: beforeSend });
  const script = document.getElementById(SCRIPT_ID) ?? document.head.appendChild(createScript());
  return new Promise((resolve, reject) => {
    script.addEventListener('load', resolve, { once: true });
    script.addEventListener('error', reject, { once: true });
  });
}

function createScript(): HTMLScriptElement {
  const { hostUrl, websiteId, scriptUrl: src, scriptIntegrity: integrity } = analyticsConfig();
  const script = document.createElement('script');
  // The browser can check the hash of a script from another origin only if it was requested with
  // CORS, which crossOrigin asks for.
  Object.assign(script, { id: SCRIPT_ID, async: true, crossOrigin: 'anonymous', integrity, src });
  // The dataset turns these names into attributes, such as data-before-send for beforeSend.
  Object.assign(script.dataset, {
    hostUrl,
    websiteId,
    autoTrack: 'false',
    doNotTrack: 'true',
    beforeSend: BEFORE_SEND_HOOK,
  });
  return script;
}

/** The tracker sends what this returns, and nothing for undefined. */
function beforeSend(_kind: string, payload: Payload): Payload | undefined {
  // Checked again here, because the user may have changed the page since the task was queued.
  if (isUntrackedRoute()) return undefined;
  const { data, name } = payload;
  return {
    ...payload,
    hostname: analyticsConfig().hostname,
    url: normalizeAnalyticsRoute(),
    ...(isRecord(data) && { data: filterAnalyticsProperties(data) }),
    ...(typeof name === 'string' && { name: name.slice(0, MAX_NAME_LENGTH) }),
  };
}
