/*
 * Shows an image Blob inside a sandboxed frame and learns its size from there. Once the frame has
 * loaded, `send` passes it the Blob and one end of a message channel; the frame's script displays
 * the image and answers with its natural size, or with null if decoding fails. That size then sets
 * the dimensions for the zoom area and removes the spinner.
 */
import { type SyntheticEvent, useState } from 'react';
import { CenteredSpinner } from '../../../shell/kit/centered-spinner.tsx';
import { MARGIN_PX, ZoomArea } from './zoom-area.tsx';

/**
 * The frame's own script and style are inline, and its image is a blob URL that the script
 * creates; everything else stays blocked.
 */
const POLICY = "default-src 'none'; script-src 'unsafe-inline'; style-src 'unsafe-inline'; img-src blob:";
/** Shows the picture that it is sent, and answers with its size. */
const FRAME = `<!doctype html><meta http-equiv="Content-Security-Policy" content="${POLICY}">
  <style>body { margin: 0 } img { display: block; width: 100% }</style><img alt="">
  <script>
    addEventListener('message', ({ data, ports: [port] }) => {
      const image = document.images[0];
      image.onload = () => port.postMessage({ width: image.naturalWidth, height: image.naturalHeight });
      image.onerror = () => port.postMessage(null);
      image.src = URL.createObjectURL(data);
    }, { once: true });
  </script>`;

interface DrawingFrameProps {
  drawing: Blob;
  name: string;
  maxFit: number;
  onError(error: Error): void;
}

/** A large SVG. The browser draws a frame without an origin in another process, so that the window keeps responding. */
export function DrawingFrame({ drawing, name, maxFit, onError }: DrawingFrameProps) {
  const [size, setSize] = useState<{ width: number; height: number }>();
  const { width, height } = size ?? { width: 1, height: 1 };

  const send = ({ currentTarget: frame }: SyntheticEvent<HTMLIFrameElement>) => {
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = ({ data }) => {
      // The frame answers once per load, so the channel has done its work.
      port1.close();
      if (data) setSize(data);
      else onError(new Error('The picture cannot be decoded'));
    };
    // The sandbox gives the frame an opaque origin, which no specific target origin would match.
    // The port is transferred, so the answer comes back on `port1`.
    frame.contentWindow?.postMessage(drawing, '*', [port2]);
  };

  return (
    <>
      <ZoomArea width={width} height={height} maxFit={maxFit}>
        {(scale) => (
          <div className="flex h-full overflow-auto">
            <div className="m-auto shrink-0" style={{ padding: MARGIN_PX }}>
              <iframe
                title={name}
                sandbox="allow-scripts"
                srcDoc={FRAME}
                onLoad={send}
                width={width * scale}
                height={height * scale}
                // The page handles the mouse as it does over any picture.
                className="pointer-events-none block bg-paper scheme-light"
              />
            </div>
          </div>
        )}
      </ZoomArea>
      {!size && (
        <div className="absolute inset-0">
          <CenteredSpinner />
        </div>
      )}
    </>
  );
}
