import type { BoardDocument, CanvasElement } from '@velmor/shared/board-document';
import { fieldsOf } from '@velmor/shared/is-record';
import { findElement } from '../board-operations.ts';
import type { Size } from '../text-layout.ts';

export interface Point {
  x: number;
  y: number;
}

/** Between the end of an arrow and the outline that it points at. */
const GAP = 6;

export function bindingTo({ id }: CanvasElement) {
  return { elementId: id, focus: 0, gap: GAP };
}

/** The ids of the elements that an arrow is attached to. Either end of a hand-drawn arrow may be loose. */
export function endsOf(arrow: CanvasElement): { from: unknown; to: unknown } {
  return { from: fieldsOf(arrow.startBinding).elementId, to: fieldsOf(arrow.endBinding).elementId };
}

/** An arrow stores its points relative to the first. These are absolute. */
export function pathOf({ x, y, points }: CanvasElement): Point[] {
  return Array.isArray(points) ? points.map(([dx, dy]) => ({ x: x + dx, y: y + dy })) : [];
}

/** The fields of an arrow along this path, with its attached ends moved onto the outlines of their elements. */
export function routeArrow(board: BoardDocument, arrow: CanvasElement, path: Point[]) {
  const ends = endsOf(arrow);
  const [from, to] = [findElement(board, ends.from), findElement(board, ends.to)];
  const start = from ? centreOf(from) : (path[0] ?? arrow);
  const end = to ? centreOf(to) : (path.at(-1) ?? arrow);
  const corners = arrow.elbowed ? elbowsBetween(start, end, from, to) : path.slice(1, -1);
  const first = from ? onOutline(from, corners[0] ?? end) : start;
  const last = to ? onOutline(to, corners.at(-1) ?? start) : end;
  const routed = [first, ...corners, last];
  const extent = (axis: 'x' | 'y') => {
    const values = routed.map((point) => point[axis]);
    return Math.max(...values) - Math.min(...values);
  };
  return {
    x: first.x,
    y: first.y,
    width: extent('x'),
    height: extent('y'),
    points: routed.map(({ x, y }) => [x - first.x, y - first.y]),
    // The user may have fixed segments of the old path.
    ...(arrow.elbowed && { fixedSegments: null, startIsSpecial: null, endIsSpecial: null }),
  };
}

/** The canvas finds a better path when the user next moves an end. It draws whatever is stored until then. */
function elbowsBetween(start: Point, end: Point, from?: Size, to?: Size): Point[] {
  const gapX = Math.abs(end.x - start.x) - ((from?.width ?? 0) + (to?.width ?? 0)) / 2;
  const gapY = Math.abs(end.y - start.y) - ((from?.height ?? 0) + (to?.height ?? 0)) / 2;
  if (start.x === end.x || start.y === end.y) return [];
  const [x, y] = [(start.x + end.x) / 2, (start.y + end.y) / 2];
  return gapX > gapY
    ? [
        { x, y: start.y },
        { x, y: end.y },
      ]
    : [
        { x: start.x, y },
        { x: end.x, y },
      ];
}

/** Where the canvas draws an arrow's label: on the middle corner, or halfway along the middle segment. */
export function labelPlaceOn(arrow: CanvasElement, label: Size): Point {
  const path = pathOf(arrow);
  const middle = (path.length - 1) / 2;
  const [a = arrow, b = arrow] = [path[Math.floor(middle)], path[Math.ceil(middle)]];
  return { x: (a.x + b.x - label.width) / 2, y: (a.y + b.y - label.height) / 2 };
}

export function centreOf({ x, y, width, height }: CanvasElement): Point {
  return { x: x + width / 2, y: y + height / 2 };
}

/** Where the line from the element's centre to the point leaves the element. */
function onOutline(element: CanvasElement, towards: Point): Point {
  const centre = centreOf(element);
  const [dx, dy] = [towards.x - centre.x, towards.y - centre.y];
  if (dx === 0 && dy === 0) return centre;
  const [u, v] = [Math.abs(dx) / (element.width / 2 + GAP), Math.abs(dy) / (element.height / 2 + GAP)];
  let distance = Math.max(u, v);
  if (element.type === 'ellipse') distance = Math.hypot(u, v);
  if (element.type === 'diamond') distance = u + v;
  return { x: centre.x + dx / distance, y: centre.y + dy / distance };
}
