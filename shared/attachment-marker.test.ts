/*
 * Pins the exact text of a stored marker and checks that parsing gives back what formatting was
 * given.
 */
import { expect, it } from 'vitest';
import { formatAttachmentMarker, parseAttachmentMarkers } from './attachment-marker.ts';

it('writes the stored form, and reads it back between texts', () => {
  // Unescaped, the quotes and "-->" in the name would end the attribute and the comment early. The
  // path's "%20" becomes "%2520", so a single decoding restores it.
  const info = { path: 'file:///home/u/a%20b.txt', filename: 'a "b"-->.txt', mime: 'text/plain' };
  const marker = formatAttachmentMarker(info);
  expect(marker).toBe(
    '<!--vl-attachment path="file%3A%2F%2F%2Fhome%2Fu%2Fa%2520b.txt" filename="a%20%22b%22--%3E.txt" mime="text%2Fplain"-->',
  );
  // Adjacent markers must not yield an empty text between them.
  expect(parseAttachmentMarkers(`see ${marker}${marker}!`)).toEqual([
    { kind: 'text', text: 'see ' },
    { kind: 'attachment', info },
    { kind: 'attachment', info },
    { kind: 'text', text: '!' },
  ]);
});

it('treats any other comment as text, and does not change an invalid escape', () => {
  // The pattern fixes the attribute order.
  const reordered = '<!--vl-attachment filename="a" path="b" mime="c"-->';
  expect(parseAttachmentMarkers(reordered)).toEqual([{ kind: 'text', text: reordered }]);
  expect(parseAttachmentMarkers('<!--vl-attachment path="100%" filename="" mime=""-->')).toEqual([
    { kind: 'attachment', info: { path: '100%', filename: '', mime: '' } },
  ]);
});
