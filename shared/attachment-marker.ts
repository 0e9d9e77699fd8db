/*
 * A prompt records each attached local file or folder as a comment in its own text. The comment stays in the stored
 * message, so its form must not change.
 */
import { percentDecoded } from './percent-decoding.ts';

/** Used for a folder in place of a file's type. */
export const DIRECTORY_MIME = 'inode/directory';

export interface AttachmentMarker {
  /** The file URL, not the bare path. */
  path: string;
  filename: string;
  mime: string;
}

export type AttachmentSegment = { kind: 'text'; text: string } | { kind: 'attachment'; info: AttachmentMarker };

const MARKER = /<!--vl-attachment path="([^"]*)" filename="([^"]*)" mime="([^"]*)"-->/g;

export function formatAttachmentMarker(info: AttachmentMarker): string {
  const [path, filename, mime] = [info.path, info.filename, info.mime].map(encodeURIComponent);
  return `<!--vl-attachment path="${path}" filename="${filename}" mime="${mime}"-->`;
}

/** Splits a text into its markers and the non-empty texts around them, in order. */
export function parseAttachmentMarkers(text: string | null | undefined): AttachmentSegment[] {
  if (!text) return [];
  const segments: AttachmentSegment[] = [];
  let position = 0;
  for (const match of text.matchAll(MARKER)) {
    const [marker, path = '', filename = '', mime = ''] = match;
    if (match.index > position) segments.push({ kind: 'text', text: text.slice(position, match.index) });
    segments.push({ kind: 'attachment', info: { path: decode(path), filename: decode(filename), mime: decode(mime) } });
    position = match.index + marker.length;
  }
  if (position < text.length) segments.push({ kind: 'text', text: text.slice(position) });
  return segments;
}

/** A marker that was typed by hand may hold a broken escape. */
function decode(value: string): string {
  return percentDecoded(value) ?? value;
}
