/*
 * Tells what kind of artifact a file is and which MIME type it has. Both answers come from tables
 * that are turned into maps by extension when the module loads; for the kind, the start of the
 * content can overrule the table. The MIME type depends on the path alone, so the two can differ
 * for one file.
 */
import { fileExtensionOf } from './artifact-paths.ts';
import type { ArtifactKind } from './session-artifact.ts';

/**
 * Extensions are in lower case and without a dot, as fileExtensionOf returns them. If one stood in
 * two rows, the later row would win.
 */
const KINDS = byExtension<ArtifactKind>([
  ['image', 'png jpg jpeg gif webp svg ico bmp'],
  ['data', 'csv tsv xlsx xls ods json jsonc json5'],
  ['document', 'md mdx pdf txt log doc docx ppt pptx rtf odt'],
  ['website', 'html htm'],
  ['media', 'mp4 webm mp3 wav ogg flac aac mov avi'],
  ['code', 'ts tsx js jsx mjs cjs py pyw rs go java kt kts swift rb php c cpp cc cxx h hpp cs scala clj cljs ex exs'],
  ['code', 'hs lua dart css scss sass less vue svelte astro sql sh bash zsh fish ps1 bat cmd'],
  ['code', 'yaml yml toml xml ini cfg env proto graphql gql prisma sol'],
]);

/**
 * Does not cover all of KINDS: "ts" is code there but has no type here, so it gets the general
 * binary type.
 */
const MIME_TYPES = byExtension([
  ['application/vnd.velmor.board+json', 'vboard'],
  ['text/html', 'html htm'],
  ['image/png', 'png'],
  ['image/jpeg', 'jpg jpeg'],
  ['image/gif', 'gif'],
  ['image/webp', 'webp'],
  ['image/svg+xml', 'svg'],
  ['image/bmp', 'bmp'],
  ['image/x-icon', 'ico'],
  ['text/markdown', 'md mdx'],
  ['text/plain', 'txt log'],
  ['application/pdf', 'pdf'],
  ['application/msword', 'doc'],
  ['application/vnd.openxmlformats-officedocument.wordprocessingml.document', 'docx'],
  ['application/vnd.ms-powerpoint', 'ppt'],
  ['application/vnd.openxmlformats-officedocument.presentationml.presentation', 'pptx'],
  ['application/rtf', 'rtf'],
  ['application/vnd.oasis.opendocument.text', 'odt'],
  ['text/csv', 'csv'],
  ['text/tab-separated-values', 'tsv'],
  ['application/json', 'json jsonc json5'],
  ['text/xml', 'xml'],
  ['video/mp4', 'mp4'],
  ['video/webm', 'webm'],
  ['video/quicktime', 'mov'],
  ['video/x-msvideo', 'avi'],
  ['audio/mpeg', 'mp3'],
  ['audio/wav', 'wav'],
  ['audio/ogg', 'ogg'],
  ['audio/flac', 'flac'],
  ['audio/aac', 'aac'],
]);

/** What the content shows counts before the extension, except for boards. */
export function classifyArtifactKind(path: string, content = ''): ArtifactKind {
  const extension = fileExtensionOf(path);
  if (extension === 'vboard') return 'board';
  // Needs a space or ">" after "<html", so a longer tag name does not match.
  if (/^\s*(?:<!DOCTYPE\s+html|<html[\s>])/i.test(content)) return 'website';
  // An XML declaration alone is not enough; "<svg" must follow somewhere.
  if (/^\s*<svg/.test(content) || (/^\s*<\?xml/.test(content) && content.includes('<svg'))) return 'image';
  // Takes a first-level Markdown heading: "# Title" matches, while "#!/bin/sh" and "## Title" do
  // not.
  if (/^\s*#\s/.test(content)) return 'document';
  return KINDS.get(extension) ?? 'other';
}

export function mimeTypeOf(path: string): string {
  return MIME_TYPES.get(fileExtensionOf(path)) ?? 'application/octet-stream';
}

function byExtension<Value>(rows: [value: Value, extensions: string][]): Map<string, Value> {
  // Extensions must be separated by exactly one space. A second one would add "" as a key, which
  // is what a path without a dot looks up.
  return new Map(rows.flatMap(([value, extensions]) => extensions.split(' ').map((each) => [each, value] as const)));
}
