/*
 * Turns a board into a compact object that can be sent as JSON: the whole board, or what differs
 * between two states of it. Both ways share one description of elements, which folds bound texts
 * into their containers and rounds the numbers. What differs is found by the version of each
 * element, and a list of colliding shapes is added when there are some.
 */
import type { BoardDocument, CanvasElement } from '@velmor/shared/board-document';
import { firstText } from '../../../core/base/json-texts.ts';
import { liveElements } from './agent-drawing.ts';
import { endsOf } from './arrows.ts';
import { type Box, boxAround, boxOf, intersects } from './boxes.ts';

// A board in few tokens: the file itself has some thirty fields for each element, and its images.

const SOLID_TYPES = ['rectangle', 'ellipse', 'diamond', 'text', 'image'];
/**
 * Keeps the answer short when many elements lie on one another: the first 20 pairs in board order
 * are named.
 */
const MAX_OVERLAPS = 20;

export function outlineOf(board: BoardDocument) {
  const { pages, interactions, prototypes, webpages } = board.extensions;
  // Empty lists are dropped, so a board without pages has no key "pages".
  const lists = Object.entries({ pages, interactions, prototypes, webpages }).filter(([, list]) => list.length > 0);
  const { title, description } = board.metadata;
  return {
    title,
    description,
    revision: board.revision,
    bounds: boundsOf(board),
    ...Object.fromEntries(lists),
    elements: describeElements(board),
  };
}

/** What a change gave, so that the model can check its layout without seeing it. */
export function outlineOfChange(before: BoardDocument, after: BoardDocument) {
  // A new element has no entry here, and undefined differs from its version, so it counts as
  // changed. An element that is no longer live afterwards is not listed.
  const versions = new Map(liveElements(before).map(({ id, version }) => [id, version]));
  const isChanged = ({ id, version }: CanvasElement) => versions.get(id) !== version;
  const overlaps = findOverlaps(after, isChanged);
  return {
    revision: after.revision,
    bounds: boundsOf(after),
    changed: describeElements(after, isChanged),
    ...(overlaps.length > 0 && { overlaps }),
  };
}

function describeElements(board: BoardDocument, wanted: (element: CanvasElement) => boolean = () => true) {
  const live = liveElements(board);
  // Of two texts in one container, the later one wins.
  const labels = new Map(live.map((element) => [element.containerId, element]));
  return live
    .filter((element) => !element.containerId && wanted(element))
    .map((element) => {
      // A shape without a bound text is described by its own fields.
      const written = labels.get(element.id) ?? element;
      const { id, type, link, backgroundColor } = element;
      return {
        id,
        type,
        ...rounded(boxOf(element)),
        text: firstText(written.originalText, written.text, written.name, written.label) || undefined,
        ...endsOf(element),
        backgroundColor: backgroundColor === 'transparent' ? undefined : backgroundColor,
        link: link ?? undefined,
      };
    });
}

/** Pairs whose outlines cross. One element wholly inside another is taken to be meant, as a button on a card is. */
function findOverlaps(board: BoardDocument, isChanged: (element: CanvasElement) => boolean): string[][] {
  // A bound text lies on its container anyway and would collide each time.
  const solid = liveElements(board).filter(({ type, containerId }) => SOLID_TYPES.includes(type) && !containerId);
  // Taking b from behind a looks at each pair once.
  return solid
    .flatMap((a, index) =>
      solid
        .slice(index + 1)
        .filter((b) => (isChanged(a) || isChanged(b)) && intersects(a, b) && !contains(a, b) && !contains(b, a))
        .map((b) => [a.id, b.id]),
    )
    .slice(0, MAX_OVERLAPS);
}

/**
 * Strict on all sides: 0 to 100 contains 10 to 90, but not 0 to 90, so boxes that share an edge
 * count as overlapping.
 */
function contains(a: Box, b: Box): boolean {
  return a.x < b.x && a.y < b.y && a.x + a.width > b.x + b.width && a.y + a.height > b.y + b.height;
}

/**
 * An empty board gives undefined, since boxAround needs a box.
 */
function boundsOf(board: BoardDocument): Box | undefined {
  const boxes = liveElements(board).map(boxOf);
  return boxes.length > 0 ? rounded(boxAround(boxes)) : undefined;
}

function rounded({ x, y, width, height }: Box): Box {
  return { x: Math.round(x), y: Math.round(y), width: Math.round(width), height: Math.round(height) };
}
