import type { ProtocolSession } from '../chromium/protocol-client.ts';

const STREAM_OPTIONS = {
  format: 'jpeg',
  quality: 90,
  // The browser encodes the frames in flight in parallel, so a large old one could arrive after a small new one.
  maxFramesInFlight: 1,
  // Without it the browser drops what it paints while a frame is in flight, which may be the final picture.
  sendLastFrame: true,
} as const;
/** When no picture has been requested for this long, the view is not visible. */
const UNWATCHED_MS = 500;
/** How long a page gets every frame after the user's input, and after it has stood still. */
const FULL_RATE_MS = 1000;
/** A page that paints nothing for this long stands still. */
const STILL_MS = 400;
/**
 * The pause after each picture of a page that changes by itself. With the capture time, this gives about six a second.
 */
const REST_MS = 130;
/** Longer than the page mostly needs to paint itself in another size. */
const SETTLED_MS = 300;

/**
 * The pictures of a page, for one watcher who fetches them at their own pace. Only the newest is kept.
 *
 * A running screencast captures every painted frame, whether it is fetched or not, which takes a whole core. So a page
 * that keeps moving without the user is captured in single pictures, with the screencast stopped in between.
 */
export class PictureStream {
  private state: 'stopped' | 'starting' | 'running' | 'resting' = 'stopped';
  private newest: string | null = null;
  private lastPicture: string | null = null;
  private watcher: ((picture: string | null) => void) | null = null;
  private lastFetch = 0;
  private lastFrame = 0;
  private fullRateUntil = 0;
  /** On a busy machine every frame comes late, so a pause counts as standing still only once. */
  private trustsPause = true;
  private restTimer: NodeJS.Timeout | undefined;
  private renewTimer: NodeJS.Timeout | undefined;

  constructor(private readonly session: ProtocolSession) {
    session.on('Page.screencastFrame', ({ data, sessionId }) => {
      if (this.isCapturing()) this.receive(data);
      // The last stop was refused.
      else session.post('Page.stopScreencast');
      // After a stop, so that no further frame is in flight when the next screencast begins.
      session.post('Page.screencastFrameAck', { sessionId });
    });
    session.on('Page.loadEventFired', () => this.renewSoon());
    session.onEnd(() => this.stop());
  }

  /** Null when the stream is stopped first. */
  next(): Promise<string | null> {
    if (this.session.isEnded()) return Promise.resolve(null);
    if (this.state === 'stopped') {
      this.raiseRate();
      this.start();
    }
    return new Promise((resolve) => {
      this.watcher?.(null);
      this.watcher = resolve;
      if (this.newest) this.handOver();
    });
  }

  /** Sends every frame for a short time. */
  raiseRate(): void {
    this.fullRateUntil = Date.now() + FULL_RATE_MS;
    this.trustsPause = true;
    if (this.state === 'resting') this.start();
  }

  /**
   * Call this when the page has got another size or document. A screencast that began meanwhile often shows it as it was
   * before, or sends nothing, until the page changes. So another one is started.
   */
  renewSoon(): void {
    clearTimeout(this.renewTimer);
    this.renewTimer = setTimeout(() => this.isCapturing() && this.stopCapturing('resting'), SETTLED_MS);
  }

  stop(): void {
    clearTimeout(this.renewTimer);
    this.stopCapturing('stopped');
    this.newest = null;
    this.lastPicture = null;
    this.handOver();
  }

  private isCapturing(): boolean {
    return this.state === 'starting' || this.state === 'running';
  }

  /** A screencast starts with the current picture of the page. */
  private start(): void {
    clearTimeout(this.restTimer);
    this.state = 'starting';
    // The browser refuses to start or stop a screencast in the moment between two documents.
    this.session.send('Page.startScreencast', STREAM_OPTIONS).catch(() => {
      if (this.state === 'starting') this.stopCapturing('resting');
    });
  }

  private stopCapturing(state: 'stopped' | 'resting'): void {
    clearTimeout(this.restTimer);
    if (this.isCapturing()) this.session.post('Page.stopScreencast');
    this.state = state;
    if (state === 'resting') this.restTimer = setTimeout(() => this.start(), REST_MS);
  }

  private receive(picture: string): void {
    const now = Date.now();
    const isFirst = this.state === 'starting';
    const isNew = picture !== this.lastPicture;
    if (isFirst && !isNew) this.trustsPause = true;
    if (!isFirst && this.trustsPause && now - this.lastFrame > STILL_MS) {
      this.raiseRate();
      this.trustsPause = false;
    }
    this.state = 'running';
    this.lastFrame = now;
    this.lastPicture = picture;
    if (isNew) this.newest = picture;

    if (!this.watcher && now - this.lastFetch > UNWATCHED_MS) this.stop();
    // A page that has not changed during the rest costs nothing to wait for.
    else if (now > this.fullRateUntil && (isNew || !isFirst)) this.stopCapturing('resting');
    if (this.watcher && this.newest) this.handOver();
  }

  private handOver(): void {
    this.watcher?.(this.newest);
    this.watcher = null;
    this.newest = null;
    this.lastFetch = Date.now();
  }
}
