import type { ProtocolSession } from '../chromium/protocol-client.ts';

const STREAM_OPTIONS = {
  format: 'jpeg',
  quality: 90,
  // The browser encodes the frames in flight in parallel, so a large old one could arrive after a small new one.
  maxFramesInFlight: 1,
  // Without it the browser drops what it paints while a frame is in flight, which may be the final picture.
  sendLastFrame: true,
} as const;
/** When nobody has fetched a picture for this long, nobody is looking. */
const UNWATCHED_MS = 1000;

/** The pictures of a page, for one watcher who fetches them at their own pace. Only the newest is kept. */
export class PictureStream {
  private running = false;
  private newest: string | null = null;
  private watcher: ((picture: string | null) => void) | null = null;
  private lastFetch = 0;

  constructor(private readonly session: ProtocolSession) {
    session.on('Page.screencastFrame', ({ data, sessionId }) => {
      session.post('Page.screencastFrameAck', { sessionId });
      if (!this.running) return;
      this.newest = data;
      if (this.watcher) this.handOver();
      else if (Date.now() - this.lastFetch > UNWATCHED_MS) this.stop();
    });
    session.onEnd(() => this.stop());
  }

  /** Null when the stream is stopped first. */
  next(): Promise<string | null> {
    if (this.session.isEnded()) return Promise.resolve(null);
    // A stream begins with the page as it is now.
    if (!this.running) this.session.post('Page.startScreencast', STREAM_OPTIONS);
    this.running = true;
    return new Promise((resolve) => {
      this.watcher?.(null);
      this.watcher = resolve;
      if (this.newest) this.handOver();
    });
  }

  stop(): void {
    if (this.running) this.session.post('Page.stopScreencast');
    this.running = false;
    this.newest = null;
    this.handOver();
  }

  private handOver(): void {
    this.watcher?.(this.newest);
    this.watcher = null;
    this.newest = null;
    this.lastFetch = Date.now();
  }
}
