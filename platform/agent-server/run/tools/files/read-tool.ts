/*
 * Shows a file to the model as numbered lines or as an image. A sample of the first bytes decides
 * which; text then streams through a line generator into a page that is bounded by lines and
 * bytes. What was shown completely is noted for the session, so that other code can tell whether
 * the model knows the whole file. The state for that note is taken before the first byte is read.
 */
import { createReadStream } from 'node:fs';
import { MAX_IMAGE_BYTES } from '@velmor/shared/agent-server/prompt';
import * as z from 'zod';
import { StreamDecoder, utf16Of } from '../../../files/text-encoding.ts';
import { cutEnd } from '../../cut-text.ts';
import { permitFile } from '../../permissions/permits.ts';
import type { Place } from '../../permissions/places.ts';
import type { RunScope } from '../../run-scope.ts';
import { defineTool, MAX_OUTPUT_BYTES, type ToolResult } from '../tool.ts';
import { firstBytesOf, imageMimeOf, imageOf, readPlainFile, seesImages, statsOfPlainFile } from './file-content.ts';

const DEFAULT_LINES = 2000;
const MAX_LINE_CHARACTERS = 4000;
const SAMPLE_BYTES = 8192;
/** Leaves space for the closing note, so that the output is never cut in its middle. */
const MAX_PAGE_BYTES = MAX_OUTPUT_BYTES - 512;

export const readTool = defineTool({
  name: 'read',
  permission: 'read',
  concurrent: true,
  description:
    'Reads a text file or shows you an image (PNG, JPEG, GIF, WebP). Each line comes with its number and a tab in front; ' +
    'these are not part of the file. A long file comes in pages, and a note at the end says how to go on.',
  input: z.object({
    filePath: z.string().min(1).describe('Absolute, or relative to the working folder'),
    offset: z.number().min(0).optional().describe('The first line to read, counted from 1'),
    limit: z.number().min(1).optional().describe(`The most lines to read, ${DEFAULT_LINES} by default`),
  }),
  async run({ filePath, offset = 1, limit = DEFAULT_LINES }, scope, call) {
    call.showPath(filePath);
    const place = await permitFile(scope, 'read', filePath);
    const { size } = statsOfPlainFile(place);
    const noteRead = scope.seenFiles.reading(scope.sessionID, place.real);
    const sample = await firstBytesOf(place.real, SAMPLE_BYTES);
    if (imageMimeOf(sample)) return readImage(scope, place);
    // Zero bytes are the sign of a binary file, but UTF-16 has them in plain text as well: "a" is
    // 61 00.
    if (sample.includes(0) && !utf16Of(sample)) {
      throw new Error(`${place.path} is a binary file (${size} bytes); use a program that knows its format`);
    }
    const first = Math.max(offset, 1);
    const { text, next } = await readPage(place, first, limit, scope.signal);
    // Reached only by text that was read without an error, so images and binary files are never
    // noted as read.
    noteRead({ first, next });
    const note = text.includes('\uFFFD') ? '\n\n[\uFFFD stands for bytes that are not UTF-8, GBK or UTF-16.]' : '';
    return { output: text + note };
  },
});

function readImage(scope: RunScope, place: Place): ToolResult {
  if (!seesImages(scope)) throw new Error(`${place.path} is an image, and this model cannot see images`);
  const { size } = statsOfPlainFile(place);
  if (size > MAX_IMAGE_BYTES) {
    const limit = `${size} bytes, the limit is ${MAX_IMAGE_BYTES}`;
    throw new Error(
      `${place.path} is too large to be shown: ${limit}. Make a smaller copy with a program and read that`,
    );
  }
  // The file may have grown since its size was checked, so the limit is passed to the reading as
  // well.
  const image = imageOf(readPlainFile(place, MAX_IMAGE_BYTES));
  return { output: `Image: ${place.path}`, images: image && [image] };
}

interface Page {
  text: string;
  /** The first line that is not shown, or only in part; infinite when there is none up to the end of the file. */
  next: number;
}

async function readPage(place: Place, first: number, limit: number, signal: AbortSignal): Promise<Page> {
  const page: string[] = [];
  // Skipped lines are counted too, so the numbers shown are those of the file and not of the page.
  let number = 0;
  let bytes = 0;
  let next = Number.POSITIVE_INFINITY;
  for await (const line of linesOf(place, signal)) {
    number += 1;
    if (number < first) continue;
    const note = line.length > MAX_LINE_CHARACTERS ? ' [the line goes on]' : '';
    const shown = `${number}\t${cutEnd(line, MAX_LINE_CHARACTERS)}${note}`;
    bytes += Buffer.byteLength(shown) + 1;
    if (page.length >= limit || bytes > MAX_PAGE_BYTES) {
      const text = `${page.join('\n')}\n\n[The file goes on. Read on with offset ${number}.]`;
      return { text, next: Math.min(next, number) };
    }
    if (note) next = Math.min(next, number);
    page.push(shown);
  }
  if (number === 0) return { text: '[The file is empty.]', next };
  if (page.length === 0) throw new Error(`${place.path} has only ${number} lines`);
  return { text: page.join('\n'), next };
}

/** Holds no more of a line than will be shown: a file of gigabytes may be a single one. */
async function* linesOf({ real }: Place, signal: AbortSignal): AsyncGenerator<string> {
  let begun = '';
  const decoder = new StreamDecoder();
  const chunks: AsyncIterable<Buffer> = createReadStream(real, { signal });
  for await (const chunk of chunks) {
    // The last piece may be unfinished, so it waits for the next chunk. This also joins a return
    // and a line feed that fall into different chunks.
    const lines = (begun + decoder.write(chunk)).split(/\r?\n/);
    // One character more than the limit is kept, so that readPage still sees that the line is too
    // long and adds its note.
    begun = (lines.pop() ?? '').slice(0, MAX_LINE_CHARACTERS + 1);
    yield* lines;
  }
  // A final line feed leaves nothing here, so "a\nb\n" has two lines and not three.
  begun += decoder.end();
  if (begun !== '') yield begun;
}
