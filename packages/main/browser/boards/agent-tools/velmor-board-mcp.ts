/*
 * Offers boards as MCP tools over standard input and output: to create one, read it, draw on it
 * and import an image. Paths from the model pass through inWorkspace first. Reading and creating
 * then go straight to the board service, while the two kinds of change go through changeLatest,
 * which reads the board, stores the change and tries again after a conflict. All results leave as
 * JSON text. The tools are registered before the transport connects.
 */
import { resolve } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js';
import { StdioServerTransport } from '@modelcontextprotocol/sdk/server/stdio.js';
import type { BoardChange, BoardWriteResult } from '@velmor/shared/actions/board';
import type { BoardDocument } from '@velmor/shared/board-document';
import { realPathOf } from '@velmor/shared/real-path';
import * as z from 'zod';
import { pathInside } from '../../../core/base/path-inside.ts';
import { newId } from '../board-document.ts';
import { BoardServiceError } from '../board-errors.ts';
import { BoardService, MAX_OPERATIONS } from '../board-service.ts';
import { AGENT, drawSteps } from './agent-drawing.ts';
import { outlineOf, outlineOfChange } from './board-outline.ts';
import { drawingStep } from './drawing-steps.ts';

// A program of its own, which the agent server starts in the folder of a run. It works on the board files directly; the
// editor sees its changes by polling. What a tool throws reaches the model as the tool's failure.

/** Longer than it takes the lock of a crashed writer to go stale. */
const RETRY_FOR_MS = 20_000;

/**
 * A backslash at the end of a line keeps that break out of the string, so only paragraphs and list
 * items begin new lines. The size 180 by 80 repeats the default that the description of add_shape
 * states, and the two have to agree.
 */
const DRAW = `Draws on a whiteboard: flowcharts, architecture diagrams, mind maps, screen mock-ups. The steps run in \
order, and all are stored or none. The user sees the result within two seconds and may draw on the same board, so call \
read_board before you add to a board, keep clear of its bounds, and leave their elements alone unless they ask.

Coordinates are absolute pixels, also inside a page; x grows to the right and y downwards. Later elements lie on top. \
Nothing is laid out for you, so plan a grid first:
- Let the flow run one way. For boxes of 180 by 80, columns 300 apart and rows 160 apart leave room for arrow labels.
- Give the boxes of a row or column the same centre line, so that their arrows are straight.
- Keep labels to a few words, in the user's language. A Latin letter is about 10 wide, a Chinese one 16, a line 22 \
high. An ellipse or a diamond needs twice the size of its label.
- Rectangles for steps and things, diamonds for decisions, ellipses for start and end; a heading above the drawing.
- Use few fills, each with one meaning: #a5d8ff blue, #b2f2bb green, #ffec99 yellow, #ffc9c9 red, #e9ecef grey.
- Add shapes with ids first, then the arrows. Lead an arrow that would cross a box around it with "via".

The answer gives the final position and size of what changed, and "overlaps" when elements collide: move those apart. \
Deliver a finished board like any other file, by presenting it.`;

/**
 * Shared by all tools, whose calls may overlap.
 */
const boards = new BoardService();
/**
 * Trimmed and then required, because a blank path would resolve to the workspace folder itself.
 */
const path = z.string().trim().min(1).describe('The board file in the workspace, such as "plan.vboard".');

const server = new McpServer({ name: 'velmor-board', version: '1.0.0' });
// The resolved path comes after the spread and so replaces the one that the model gave. Only the
// result is answered, not the whole board.
server.registerTool(
  'create_board',
  {
    description:
      'Creates an empty whiteboard, a ".vboard" file that the user can open and draw on beside the conversation. ' +
      'Fill it with draw. It never replaces a file. Use the board tools for these files, never the file tools.',
    inputSchema: z.object({ path, title: z.string(), description: z.string().optional() }),
  },
  async (input) => answer((await boards.create({ ...input, path: inWorkspace(input.path), actor: AGENT })).result),
);
server.registerTool(
  'read_board',
  {
    description:
      "Lists what is on a whiteboard now, the user's drawing included: each element with its id, position, size and " +
      'text, what each arrow connects, and the bounds of the whole. Pen strokes have the type "freedraw".',
    inputSchema: z.object({ path }),
    annotations: { readOnlyHint: true },
  },
  async (input) => answer(outlineOf(await boards.read(inWorkspace(input.path)))),
);
// The steps are checked against their schema before the handler runs, so malformed steps never
// reach the board.
server.registerTool(
  'draw',
  { description: DRAW, inputSchema: z.object({ path, steps: z.array(drawingStep).min(1).max(MAX_OPERATIONS) }) },
  (input) =>
    changeLatest(inWorkspace(input.path), (change, stored) => {
      // Works on a copy because the stored board is compared with the outcome afterwards. Drawn on
      // in place, it would have the same versions, and no change would be reported. A step that
      // throws ends here, before anything is written.
      const board = structuredClone(stored);
      drawSteps(board, input.steps);
      return boards.write({ ...change, board });
    }),
);
// Both paths are checked: the board's before any reading, the image's when the change is made.
server.registerTool(
  'import_image',
  {
    description:
      'Puts a PNG, JPEG, GIF, WebP or SVG file of at most 5 MB on a whiteboard. It is stretched to 480 by 320: give it ' +
      'its own proportions afterwards with the step update_element of draw.',
    inputSchema: z.object({
      path,
      imagePath: z.string().trim().min(1).describe('The image file in the workspace.'),
      x: z.number(),
      y: z.number(),
    }),
  },
  ({ x, y, ...input }) =>
    changeLatest(inWorkspace(input.path), (change) =>
      boards.importImage({ ...change, imagePath: inWorkspace(input.imagePath), x, y }),
    ),
);
// The functions below are declarations and thus already usable, so a call may come in as soon as
// this is done.
await server.connect(new StdioServerTransport());

/** Makes a change on the latest revision, and makes it anew when the user's save got in between. */
async function changeLatest(
  path: string,
  store: (change: BoardChange, stored: BoardDocument) => Promise<BoardWriteResult>,
) {
  // Stays the same through all attempts, so that the service can recognise a change that it has
  // already stored.
  const operationId = newId('agent');
  // Looked at only after a failure, so at least one attempt is made however long it takes.
  const deadline = Date.now() + RETRY_FOR_MS;
  while (true) {
    // Belongs inside the loop: an attempt with the old revision would meet the same conflict
    // again.
    const stored = await boards.read(path);
    try {
      const { board } = await store({ path, operationId, baseRevision: stored.revision, actor: AGENT }, stored);
      return answer(outlineOfChange(stored, board));
    } catch (error) {
      // An error that another attempt cannot cure, such as an unknown element, goes to the model
      // at once. After the deadline a retryable one does too.
      if (!(error instanceof BoardServiceError && error.payload.retryable) || Date.now() > deadline) throw error;
      // A busy lock names a wait, such as 300 ms. Without one, the next attempt follows
      // immediately.
      await sleep(error.payload.retryAfterMs ?? 0);
    }
  }
}

/** The agent's file tools ask the user before they leave the workspace. These tools cannot ask, so they stay inside. */
function inWorkspace(given: string): string {
  const path = resolve(given);
  // Links are resolved on both sides, so a link inside the workspace that leads out is refused,
  // and a workspace that is itself reached through a link still works.
  if (pathInside(realPathOf('.'), realPathOf(path)) === null) {
    throw new Error(`${given} lies outside the workspace ${process.cwd()}. Use a file inside it.`);
  }
  // The path as it was given, made absolute. A link in it is kept, so the service sees the link
  // and not its target.
  return path;
}

/**
 * Fields that are undefined disappear in the JSON. The constant type keeps "text" from widening to
 * string, which the result type of a tool does not accept.
 */
function answer(value: object) {
  return { content: [{ type: 'text' as const, text: JSON.stringify(value) }] };
}
