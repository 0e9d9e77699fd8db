/*
 * Checks that formatted markers can be stripped from a text again, and which names get none.
 */
import { expect, it } from 'vitest';
import { formatMcpMarker, stripMcpMarkers } from './mcp-marker.ts';

it.each(['my db', "财务(it's)*!~", 'x'.repeat(128)])('strips the marker of %s', (name) => {
  const marker = formatMcpMarker(name);
  expect(marker).toBe(`<!--vl-mcp name="${encodeURIComponent(name)}"-->`);
  expect(stripMcpMarkers(`a${marker}b${marker}`)).toBe('ab');
});

// 129 is one over the limit; encodeURIComponent throws on a lone surrogate.
it.each(['', 'x'.repeat(129), '\ud800'])('has no marker for %j', (name) => {
  expect(formatMcpMarker(name)).toBe('');
});
