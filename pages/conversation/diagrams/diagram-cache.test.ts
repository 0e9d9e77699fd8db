/*
 * Checks the cache across simulated page loads: resetting the modules drops the map in memory,
 * while sessionStorage lives on.
 */
import { expect, onTestFinished, test, vi } from 'vitest';

/** The module as a newly loaded page has it. */
function afterReload() {
  vi.resetModules();
  return import('./diagram-cache.ts');
}

test('a diagram is found only by its own source and theme, and the newest 200 survive a reload', async () => {
  // Broken JSON must give an empty cache, not an error.
  sessionStorage.setItem('mermaid-svg-cache', '[1, 2');
  const cache = await afterReload();
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  // These are 201 sources for 200 places, one millisecond apart, so 'graph 0' is the oldest and
  // must go.
  for (const source of [...Array.from({ length: 200 }, (_, index) => `graph ${index}`), 'Aa']) {
    cache.cacheDiagram(source, false, `<svg>${source}</svg>`);
    vi.advanceTimersByTime(1);
  }
  vi.advanceTimersByTime(300);
  vi.useRealTimers();

  const { cachedDiagram, diagramCacheKey } = await afterReload();
  expect(cachedDiagram('Aa', false)).toBe('<svg>Aa</svg>');
  expect(cachedDiagram('Aa', true)).toBeUndefined();
  // The keys collide, so only the stored source tells the two apart.
  expect(diagramCacheKey('BB')).toBe(diagramCacheKey('Aa'));
  expect(cachedDiagram('BB', false)).toBeUndefined();
  expect([cachedDiagram('graph 0', false), cachedDiagram('graph 1', false)]).toEqual([undefined, '<svg>graph 1</svg>']);
});
