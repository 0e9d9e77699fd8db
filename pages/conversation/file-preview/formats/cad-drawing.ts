/*
 * Turns the text of a DXF file into polylines and text labels in screen coordinates. The entities
 * of the model space are walked recursively: one that stands for a block leads into that block's
 * entities with the product of both matrices. Outlines are computed in the entity's own
 * coordinates, with curves already cut into straight segments, and the matrix is applied to their
 * points afterwards. Labels take the matrix themselves, because it also changes their size and
 * angle. A drawing beyond either limit is refused as a whole, not cut short.
 */
import DxfParser, {
  type IArcEntity,
  type IDimensionEntity,
  type IDxf,
  type IEllipseEntity,
  type IEntity,
  type IInsertEntity,
  type ILwpolylineEntity,
  type IMtextEntity,
  type ISplineEntity,
  type ITextEntity,
} from 'dxf-parser';
import { PreviewFailure } from './preview-failure.ts';

/** Blocks can insert each other, so a small file can describe an endless drawing. */
const MAX_ENTITIES = 200_000;
/**
 * Depth alone would not bound the work: ten inserts on each of 16 levels already describe 10^16
 * entities. Hence the separate limit on their number.
 */
const MAX_BLOCK_DEPTH = 16;
const ARC_SEGMENTS = 48;
const FULL_TURN = 2 * Math.PI;

export interface Point {
  x: number;
  y: number;
}

interface Label extends Point {
  text: string;
  size: number;
  /** Clockwise, in degrees. */
  angle: number;
}

/** In screen coordinates: Y points down. */
export interface CadDrawing {
  lines: Point[][];
  labels: Label[];
}

/** The outlines and texts of a DXF file's model space, with its blocks inserted. Fills and colours are left out. */
export function parseCadDrawing(text: string): CadDrawing {
  const dxf = new DxfParser().parseSync(text);
  if (!dxf) throw new Error('The file is no DXF drawing');
  const drawing: CadDrawing = { lines: [], labels: [] };
  // Shared by all levels of the recursion, so a block counts again each time it is inserted.
  let count = 0;
  const add = (entities: IEntity[], matrix: DOMMatrix, depth: number) => {
    for (const entity of entities) {
      if (++count > MAX_ENTITIES || depth > MAX_BLOCK_DEPTH) throw new PreviewFailure('tooLarge');
      const block = blockOf(entity, dxf);
      // The block's matrix is the right-hand factor, so it acts on a point first and the
      // surrounding placement after it. Swapped, nested blocks would land in the wrong place.
      if (block) add(block.entities, matrix.multiply(block.matrix), depth + 1);
      const points = outlineOf(entity).map(({ x, y }) => matrix.transformPoint({ x, y }));
      // Entities without an outline, such as texts and inserts, yield no points, and a single
      // point draws no line.
      if (points.length > 1) drawing.lines.push(points);
      const label = labelOf(entity, matrix);
      if (label) drawing.labels.push(label);
    }
  };
  const modelSpace = dxf.entities.filter(({ inPaperSpace }) => !inPaperSpace);
  // DXF has Y pointing up. Flipping the outermost matrix turns everything over once, so the
  // functions below can keep to the file's own orientation.
  add(modelSpace, new DOMMatrix().flipY(), 0);
  return drawing;
}

// The parser's entities are told apart by `type`, but its declarations form no union. Hence the casts below.

function blockOf(entity: IEntity, { blocks }: IDxf): { entities: IEntity[]; matrix: DOMMatrix } | undefined {
  if (entity.type === 'DIMENSION') {
    // The block of a dimension holds its lines and texts already in place, so the identity matrix
    // is enough.
    return { entities: blocks?.[(entity as IDimensionEntity).block]?.entities ?? [], matrix: new DOMMatrix() };
  }
  if (entity.type !== 'INSERT') return undefined;
  const { name, position, rotation = 0, xScale = 1, yScale = 1 } = entity as IInsertEntity;
  const { entities = [], position: base = { x: 0, y: 0 } } = blocks?.[name] ?? {};
  // The last call acts on a point first: subtract the base, scale, rotate, then move. With base
  // (1, 0), scale 2, rotation 90 and position (10, 0), the point (3, 0) becomes (2, 0), (4, 0),
  // (0, 4) and finally (10, 4).
  const placed = new DOMMatrix().translate(position?.x, position?.y).rotate(rotation).scale(xScale, yScale);
  return { entities, matrix: placed.translate(-base.x, -base.y) };
}

function outlineOf(entity: IEntity): Point[] {
  switch (entity.type) {
    case 'LINE':
    case 'POLYLINE':
    case 'LWPOLYLINE':
      return polylineOf(entity as ILwpolylineEntity);
    case 'CIRCLE':
    case 'ARC': {
      const { center, radius, startAngle = 0, endAngle = FULL_TURN } = entity as IArcEntity;
      return arcOf(center, { x: radius, y: 0 }, 1, startAngle, sweepOf(startAngle, endAngle));
    }
    case 'ELLIPSE': {
      const { center, majorAxisEndPoint, axisRatio, startAngle = 0, endAngle = FULL_TURN } = entity as IEllipseEntity;
      return arcOf(center, majorAxisEndPoint, axisRatio, startAngle, sweepOf(startAngle, endAngle));
    }
    case 'SPLINE':
      return splineOf(entity as ISplineEntity);
    default:
      return [];
  }
}

function polylineOf({ vertices, shape: closed }: ILwpolylineEntity): Point[] {
  // Repeating the first corner gives the closing side a `to`, so the bulge of the last vertex is
  // drawn as well.
  const corners = closed ? [...vertices, ...vertices.slice(0, 1)] : vertices;
  return corners.flatMap((from, index) => {
    const to = corners[index + 1];
    // The last corner starts no side, and a bulge of 0 is a straight one, for which the division
    // below would give infinity.
    if (!to || !from.bulge) return [from];
    // The bulge is the tangent of a quarter of the arc's angle.
    const offset = (1 / from.bulge - from.bulge) / 4;
    const center = {
      x: (from.x + to.x) / 2 - (to.y - from.y) * offset,
      y: (from.y + to.y) / 2 + (to.x - from.x) * offset,
    };
    // A positive bulge turns counterclockwise. From (0, 0) to (2, 0) with bulge 1 the offset is 0,
    // the center (1, 0) and the sweep half a turn, which passes through (1, -1).
    return arcOf(center, { x: from.x - center.x, y: from.y - center.y }, 1, 0, 4 * Math.atan(from.bulge));
  });
}

function sweepOf(start: number, end: number): number {
  // Arcs run counterclockwise and may cross angle 0: from 6 to 0.5 the sweep is about 0.78. Equal
  // angles give a full turn.
  return end > start ? end - start : end - start + FULL_TURN;
}

/**
 * `axis` leads from the center to the point at angle 0, and `ratio` shortens the direction at
 * right angles to it. A circle has ratio 1. Both ends are included, hence one point more than
 * segments.
 */
function arcOf(center: Point, axis: Point, ratio: number, start: number, sweep: number): Point[] {
  return Array.from({ length: ARC_SEGMENTS + 1 }, (_, step) => {
    const angle = start + (sweep * step) / ARC_SEGMENTS;
    const [along, across] = [Math.cos(angle), Math.sin(angle) * ratio];
    return { x: center.x + axis.x * along - axis.y * across, y: center.y + axis.y * along + axis.x * across };
  });
}

/** Approximated by cutting the corners of the control polygon, which gives a quadratic spline. */
function splineOf({ controlPoints, fitPoints }: ISplineEntity): Point[] {
  let points: Point[] = controlPoints ?? fitPoints ?? [];
  const near = (a: Point, b: Point) => ({ x: (3 * a.x + b.x) / 4, y: (3 * a.y + b.y) / 4 });
  for (let round = 0; round < 3; round++) {
    // Each round doubles the points, so three rounds give eight times as many. An end has no
    // neighbour on one side and stays where it is: (0, 0), (4, 0) becomes x = 0, 1, 3, 4.
    points = points.flatMap((point, index, all) => [
      near(point, all[index - 1] ?? point),
      near(point, all[index + 1] ?? point),
    ]);
  }
  return points;
}

function labelOf(entity: IEntity, matrix: DOMMatrix): Label | undefined {
  if (entity.type !== 'TEXT' && entity.type !== 'MTEXT') return undefined;
  const { text = '', rotation = 0, ...rest } = entity as ITextEntity & IMtextEntity;
  const size = rest.textHeight ?? rest.height ?? 1;
  // A one-line text stands on its point; a paragraph hangs from it.
  const anchor = rest.startPoint ?? { x: rest.position.x, y: rest.position.y - size };
  // The matrix's offset is the anchor on the screen. Its first column is the direction of the
  // writing, whose length is the scale. Under the flip, a rotation of 90 gives (0, -1), thus an
  // angle of -90.
  const { e: x, f: y, a, b } = matrix.translate(anchor.x, anchor.y).rotate(rotation);
  return {
    x,
    y,
    text: withoutFormatCodes(text),
    size: size * Math.hypot(a, b),
    angle: (Math.atan2(b, a) * 360) / FULL_TURN,
  };
}

function withoutFormatCodes(text: string): string {
  return text
    .replace(/\\U\+([\da-f]{4})/gi, (_, code: string) => String.fromCharCode(Number.parseInt(code, 16)))
    .replaceAll('\\P', ' ')
    .replace(/\\[ACFHQTWfp][^;]*;|\\[LlOo]|[{}]/g, '');
}
