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
/** Between an element and the part of an elbow arrow that runs past it. */
const CLEARANCE = 24;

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
  if (arrow.elbowed) return elbowRoute(arrow, path, from, to);
  const corners = path.slice(1, -1);
  const start = from ? centreOf(from) : (path[0] ?? arrow);
  const end = to ? centreOf(to) : (path.at(-1) ?? arrow);
  const first = from ? onOutline(from, corners[0] ?? end) : start;
  const last = to ? onOutline(to, corners.at(-1) ?? start) : end;
  return along(first, [...corners, last]);
}

function along(first: Point, rest: Point[]) {
  const routed = [first, ...rest];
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
  };
}

/** An end of an elbow arrow, and the direction in which the arrow leaves the element there. */
interface ElbowEnd {
  at: Point;
  axis: 'x' | 'y';
  sign: number;
}

/**
 * Only the user draws elbow arrows. Their ends keep their places on the elements. The canvas looks for a way around other
 * elements when the user next moves one of these, and draws the stored path until then.
 */
function elbowRoute(arrow: CanvasElement, path: Point[], from?: CanvasElement, to?: CanvasElement) {
  const [attachedStart, attachedEnd] = [elbowEnd(arrow.startBinding, from), elbowEnd(arrow.endBinding, to)];
  const start = attachedStart ?? facing(path[0] ?? arrow, attachedEnd);
  const end = attachedEnd ?? facing(path.at(-1) ?? arrow, attachedStart);
  // The user may have fixed segments of the old path.
  const free = { fixedSegments: null, startIsSpecial: null, endIsSpecial: null };
  return { ...along(start.at, [...elbowsBetween(start, end), end.at]), ...free };
}

function elbowEnd(binding: unknown, element?: CanvasElement): ElbowEnd | undefined {
  const { fixedPoint } = fieldsOf(binding);
  if (!element || !Array.isArray(fixedPoint)) return undefined;
  const [u = 0.5, v = 0.5] = fixedPoint.map(Number);
  const at = { x: element.x + u * element.width, y: element.y + v * element.height };
  const axis = Math.abs(u - 0.5) > Math.abs(v - 0.5) ? 'x' : 'y';
  return { at, axis, sign: (axis === 'x' ? u : v) < 0.5 ? -1 : 1 };
}

function facing(at: Point, other?: ElbowEnd): ElbowEnd {
  return { at, axis: other?.axis ?? 'x', sign: -(other?.sign ?? 1) };
}

function elbowsBetween(start: ElbowEnd, end: ElbowEnd): Point[] {
  const { axis, sign } = start;
  if (axis !== end.axis) return [axis === 'x' ? { x: end.at.x, y: start.at.y } : { x: start.at.x, y: end.at.y }];
  const [a, b] = [start.at[axis], end.at[axis]];
  const turn = sign === end.sign ? sign * (Math.max(sign * a, sign * b) + CLEARANCE) : (a + b) / 2;
  return [start, end].map(({ at }) => ({ ...at, [axis]: turn }));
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
