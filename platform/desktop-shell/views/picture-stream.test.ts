/*
 * Checks how a stream paces its captures, against a fake session that plays the browser's
 * screencast on a fake clock. Tests change the shared page object, advance time, then read the
 * capture count and the picture last shown. The watching loop fetches without pause until the
 * stream stops.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { ProtocolSession } from '../chromium/protocol-client.ts';
import { PictureStream } from './picture-stream.ts';

/** A stream that is watched without pause, of a page that paints a frame every `frameMs` while it moves. */
function watchedPage(frameMs = 20) {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const page = { moving: false, betweenDocuments: false, picture: 0, casting: false, captures: 0, shown: '' };
  let lastId = 0;
  let owesFrame = false;
  const session = new ProtocolSession((_, method) => {
    const id = ++lastId;
    const starts = method === 'Page.startScreencast';
    const refused = page.betweenDocuments || (starts && page.casting);
    // A start owes one frame even if the page stands still; a stop cancels it. Refused commands
    // change nothing.
    if (!refused && method !== 'Page.screencastFrameAck') page.casting = owesFrame = starts;
    queueMicrotask(() => session.settle(id, {}, refused ? { message: 'Refused' } : undefined));
    return id;
  }, '');
  setInterval(() => {
    if (page.moving) page.picture += 1;
    if (!page.casting || !(page.moving || owesFrame)) return;
    owesFrame = false;
    page.captures += 1;
    session.tell('Page.screencastFrame', { data: `picture ${page.picture}`, sessionId: 1 });
  }, frameMs);

  const stream = new PictureStream(session);
  async function watch(): Promise<void> {
    for (let picture = await stream.next(); picture; picture = await stream.next()) page.shown = picture;
  }
  async function capturesIn(ms: number): Promise<number> {
    page.captures = 0;
    await vi.advanceTimersByTimeAsync(ms);
    return page.captures;
  }
  return { page, session, stream, watch, capturesIn };
}

test('a page that keeps moving is captured a few times a second, but fully after input and after standing still', async () => {
  const { page, stream, watch, capturesIn } = watchedPage();
  void watch();
  page.moving = true;
  await capturesIn(2000);
  // A rest of 130 ms ends between two 20 ms ticks, so captures come 140 ms apart.
  expect(await capturesIn(1000)).toBeOneOf([7, 8]);
  stream.raiseRate();
  expect(await capturesIn(500)).toBe(25);

  await capturesIn(2000);
  page.moving = false;
  await capturesIn(1000);
  // After a rest, an unchanged first picture leaves the screencast running, and a still page sends
  // nothing more.
  expect([page.shown, await capturesIn(5000)]).toEqual([`picture ${page.picture}`, 0]);
  page.moving = true;
  expect(await capturesIn(500)).toBe(25);
});

test('late frames on a busy machine do not pass for a page that stood still', async () => {
  const { page, watch, capturesIn } = watchedPage(500);
  void watch();
  page.moving = true;
  // Every gap of 500 ms exceeds the 400 ms limit, but only the first counts, which extends the
  // full rate to 2000 ms. From 2500 ms each frame is followed by a rest, and 5050 falls into the
  // one after 5000.
  await capturesIn(5050);
  expect(page.casting).toBe(false);
});

test('a start or a stop that the browser refuses between two documents is made up for', async () => {
  const { page, stream, watch, capturesIn } = watchedPage();
  page.betweenDocuments = true;
  void watch();
  await capturesIn(300);
  page.betweenDocuments = false;
  await capturesIn(300);
  expect(page.shown).toBe('picture 0');

  page.betweenDocuments = true;
  // This stop is refused, so casting goes on until the next frame makes the stopped stream send
  // another: one capture.
  stream.stop();
  Object.assign(page, { betweenDocuments: false, moving: true });
  expect(await capturesIn(1000)).toBe(1);
});

test.each(['size', 'document'])(
  'a page with another %s is shown as it is, although the browser sends no picture of it',
  async (change) => {
    const { page, session, stream, watch, capturesIn } = watchedPage();
    void watch();
    await capturesIn(100);
    page.picture += 1;
    if (change === 'size') stream.renewSoon();
    else session.tell('Page.loadEventFired', { timestamp: 1 });
    // The renewal waits 300 ms and rests 130, so the tick at 540 ms brings the new picture.
    await capturesIn(1000);
    expect([page.shown, await capturesIn(1000)]).toEqual(['picture 1', 0]);
  },
);
