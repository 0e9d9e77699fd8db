import { isLargeSvg } from '../../model/large-svg.ts';
import { DrawingFrame } from '../parts/drawing-frame.tsx';
import { MARGIN_PX, ZoomArea } from '../parts/zoom-area.tsx';
import type { PreviewSource } from '../preview-source.ts';

/** An SVG in an `img` element runs no script and loads nothing. */
export async function read(source: PreviewSource) {
  const maxFit = source.extension === 'svg' ? 4 : 1;
  if (await isLargeSvg(source.localPath)) {
    const drawing = new Blob([await source.bytes()], { type: 'image/svg+xml' });
    return <DrawingFrame drawing={drawing} name={source.name} maxFit={maxFit} onError={source.fail} />;
  }
  const image = new Image();
  await new Promise((resolve, reject) => {
    image.onload = resolve;
    // The element does not report why it failed. Reading the file distinguishes a missing or empty file from a damaged
    // one.
    image.onerror = () => source.head(1).then(() => reject(new Error('The picture cannot be decoded')), reject);
    image.src = source.address;
  });
  const { naturalWidth: width, naturalHeight: height } = image;
  return (
    <ZoomArea width={width} height={height} maxFit={maxFit}>
      {(scale) => (
        <div className="flex h-full overflow-auto">
          <div className="m-auto shrink-0" style={{ padding: MARGIN_PX }}>
            <img src={source.address} alt={source.name} width={width * scale} className="max-w-none bg-paper" />
          </div>
        </div>
      )}
    </ZoomArea>
  );
}
