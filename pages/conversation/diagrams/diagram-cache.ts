/*
 * Keeps drawn diagrams in a map that is filled from sessionStorage at first use and written back
 * after a delay. Entries are found by a short hash of the source, then checked against the full
 * source and the theme.
 */
import { fieldsOf } from '@velmor/shared/is-record';

const STORAGE_KEY = 'mermaid-svg-cache';
const MAX_ENTRIES = 200;
const WRITE_DELAY_MS = 300;

interface Entry {
  svg: string;
  /** When it was drawn. */
  t: number;
  /** Different sources can have the same key. */
  source: string;
  /**
   * Not part of the key, so drawing a source in the other theme replaces its entry.
   */
  dark: boolean;
}

let entries: Map<string, Entry> | undefined;
let pendingWrite: ReturnType<typeof setTimeout> | undefined;

export function diagramCacheKey(source: string): string {
  let hash = 0;
  // Multiplies by 31 and keeps 32 bits: 'Aa' gives 65 * 31 + 97 = 2112, hence the key m1mo.
  for (let index = 0; index < source.length; index += 1) hash = ((hash << 5) - hash + source.charCodeAt(index)) | 0;
  return `m${Math.abs(hash).toString(36)}`;
}

export function cachedDiagram(source: string, dark: boolean): string | undefined {
  entries ??= readStored();
  const entry = entries.get(diagramCacheKey(source));
  return entry?.source === source && entry.dark === dark ? entry.svg : undefined;
}

/** Keeps the newest diagrams, in memory and across a reload of the page. */
export function cacheDiagram(source: string, dark: boolean, svg: string): void {
  entries ??= readStored();
  entries.set(diagramCacheKey(source), { svg, t: Date.now(), source, dark });
  entries = new Map([...entries].sort(([, a], [, b]) => b.t - a.t).slice(0, MAX_ENTRIES));
  persistSvgCache(entries);
}

function persistSvgCache(cache: Map<string, Entry>): void {
  // A new diagram restarts the delay, so a burst ends in one write of the latest map.
  clearTimeout(pendingWrite);
  pendingWrite = setTimeout(() => {
    try {
      sessionStorage.setItem(STORAGE_KEY, JSON.stringify([...cache]));
    } catch {
      // The storage is full. The cache in memory still works.
    }
  }, WRITE_DELAY_MS);
}

function readStored(): Map<string, Entry> {
  try {
    const stored = new Map<string, Entry>(JSON.parse(sessionStorage.getItem(STORAGE_KEY) ?? '[]'));
    return new Map([...stored].filter(([, entry]) => typeof fieldsOf(entry).svg === 'string'));
  } catch {
    return new Map();
  }
}
