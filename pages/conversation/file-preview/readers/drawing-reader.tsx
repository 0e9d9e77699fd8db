/*
 * Draws a CAD file as one SVG that can be zoomed. The text is parsed into lines and labels, their
 * common bounds are measured, and every point is moved and scaled so that the longer side becomes
 * 1200 units. The shapes are built once, and zooming changes only the width and height of the
 * `svg` around them.
 */
import { decodeText } from '@velmor/shared/text-encoding';
import { type CadDrawing, type Point, parseCadDrawing } from '../formats/cad-drawing.ts';
import { PreviewFailure } from '../formats/preview-failure.ts';
import { MARGIN_PX, ZoomArea } from '../parts/zoom-area.tsx';
import type { PreviewSource } from '../preview-source.ts';

/** The longer side at 100 %. A drawing's own units and coordinates can be too large for SVG to draw exactly. */
const SIZE_PX = 1200;

export async function read(source: PreviewSource) {
  const drawing = parseCadDrawing(decodeText(await source.bytes()));
  const { left, top, right, bottom } = boundsOf(drawing);
  // Bounds 300 wide and 150 high give a unit of 4, and so a picture of 1200 by 600.
  const unit = SIZE_PX / Math.max(right - left, bottom - top);
  // An empty drawing leaves the bounds infinite and gives -0, a single point gives Infinity, and
  // broken coordinates give NaN. None of them passes.
  if (!(unit > 0 && Number.isFinite(unit))) throw new PreviewFailure('blank');
  // A purely horizontal or vertical line has one side of 0, which becomes 1 so that the `viewBox`
  // keeps an area.
  const [width, height] = [(right - left) * unit || 1, (bottom - top) * unit || 1];
  const place = ({ x, y }: Point) => `${((x - left) * unit).toFixed(2)} ${((y - top) * unit).toFixed(2)}`;
  const shapes = (
    <>
      <path
        d={drawing.lines.map((line) => `M${line.map(place).join('L')}`).join('')}
        fill="none"
        stroke="currentColor"
        vectorEffect="non-scaling-stroke"
      />
      {drawing.labels.map((label, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the list never changes.
        <text key={index} transform={`translate(${place(label)}) rotate(${label.angle})`} fontSize={label.size * unit}>
          {label.text}
        </text>
      ))}
    </>
  );
  return (
    <ZoomArea width={width} height={height}>
      {(scale) => (
        <div className="flex h-full overflow-auto bg-surface">
          <div className="m-auto shrink-0" style={{ padding: MARGIN_PX }}>
            <svg
              role="img"
              aria-label={source.name}
              viewBox={`0 0 ${width} ${height}`}
              width={width * scale}
              height={height * scale}
              className="overflow-visible fill-current"
            >
              {shapes}
            </svg>
          </div>
        </div>
      )}
    </ZoomArea>
  );
}

function boundsOf({ lines, labels }: CadDrawing) {
  // The text's extent is estimated at one `size` per character to the right and one upwards,
  // without regard to the angle.
  const labelCorners = labels.map(({ x, y, size, text }) => ({ x: x + size * text.length, y: y - size }));
  const bounds = { left: Infinity, top: Infinity, right: -Infinity, bottom: -Infinity };
  for (const { x, y } of [...lines.flat(), ...labels, ...labelCorners]) {
    bounds.left = Math.min(bounds.left, x);
    bounds.top = Math.min(bounds.top, y);
    bounds.right = Math.max(bounds.right, x);
    bounds.bottom = Math.max(bounds.bottom, y);
  }
  return bounds;
}
