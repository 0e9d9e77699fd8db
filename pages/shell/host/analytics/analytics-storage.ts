/*
 * Keeps two things in localStorage: the id that stands for this device, and a list of recent
 * events for debugging. Reads and additions survive storage that throws, so analytics cannot break
 * the page through them.
 */
import type { AnalyticsProperties } from './analytics-filters.ts';

const DEVICE_ID_KEY = 'velmor_analytics_device_id';
const MAX_DEVICE_ID_LENGTH = 50;
const DEBUG_EVENTS_KEY = 'umami_debug_events';
const MAX_DEBUG_EVENTS = 100;

export function getAnalyticsDeviceId(): string {
  const fresh = crypto.randomUUID();
  try {
    const stored = localStorage.getItem(DEVICE_ID_KEY);
    // A stored id of 51 characters is replaced, while a fresh UUID has 36 and passes this test on
    // the next call.
    if (stored && stored.length <= MAX_DEVICE_ID_LENGTH) return stored;
    localStorage.setItem(DEVICE_ID_KEY, fresh);
  } catch {
    // Without storage, the device gets a new id each time.
  }
  return fresh;
}

export function getLocalEvents(): unknown[] {
  try {
    const events: unknown = JSON.parse(localStorage.getItem(DEBUG_EVENTS_KEY) ?? '[]');
    return Array.isArray(events) ? events : [];
  } catch {
    return [];
  }
}

export function addLocalEvent(event: string, properties: AnalyticsProperties): void {
  const events = [...getLocalEvents(), { event, properties, sent_at: new Date().toISOString() }];
  try {
    // The negative slice keeps the newest entries: with 101 events, the oldest one goes.
    localStorage.setItem(DEBUG_EVENTS_KEY, JSON.stringify(events.slice(-MAX_DEBUG_EVENTS)));
  } catch {
    // The list is only a debugging aid.
  }
}

export function clearLocalEvents(): void {
  localStorage.removeItem(DEBUG_EVENTS_KEY);
}
