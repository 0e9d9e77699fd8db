import type { CanvasElement } from '@velmor/shared/board-document';

export interface Box {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** The `x` and `y` of a line or a stroke are its first point, which need not be its top left corner. */
export function boxOf({ x, y, width, height, points }: CanvasElement): Box {
  if (!Array.isArray(points)) return { x, y, width, height };
  const least = (axis: number) => points.reduce((min: number, point) => Math.min(min, point[axis]), 0);
  return { x: x + least(0), y: y + least(1), width, height };
}

/** The smallest box around all of them. There must be one. */
export function boxAround(boxes: Box[]): Box {
  const x = Math.min(...boxes.map((box) => box.x));
  const y = Math.min(...boxes.map((box) => box.y));
  const right = Math.max(...boxes.map((box) => box.x + box.width));
  const bottom = Math.max(...boxes.map((box) => box.y + box.height));
  return { x, y, width: right - x, height: bottom - y };
}

export function intersects(a: Box, b: Box): boolean {
  return a.x < b.x + b.width && b.x < a.x + a.width && a.y < b.y + b.height && b.y < a.y + a.height;
}
