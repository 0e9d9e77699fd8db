/*
 * Turns the name and raw arguments of a browser tool call into an operation on one page. A
 * function from PAGE_TOOLS checks the arguments first and throws before the tab is touched; only
 * then does it give back a PageOperation, whose run does the work later with the page, session and
 * signal handed to it. Simple operations pass straight to the session, while navigate, reload and
 * waitFor also drive or watch the page themselves. What run resolves to is the answer; a failure
 * travels as a thrown error.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import type { PageView } from '@velmor/desktop-shell';
import { raceWithAbort } from '../driving/abort-race.ts';
import { abortedError, BrowserAutomationError, invalidRequest, loadFailure } from '../driving/automation-errors.ts';
import type { Decision } from '../driving/known-sites.ts';
import type { BrowserPageSession, ScreenshotFormat } from '../driving/page-session.ts';
import { BLANK_URL } from '../tabs/browser-tab.ts';
import { checkFileUrl } from '../tabs/local-file-check.ts';
import { ABORTED_LOAD } from '../tabs/tab-page-events.ts';
import { jpegSize, pngSize } from './image-size.ts';
import { type Arguments, limitedNumber, optionalNumber, optionalText, requiredText } from './tool-arguments.ts';
import { checkAgentUrl, checkWorkspaceFile } from './workspace-url-check.ts';

const OPERATION_TIMEOUT_MS = 8000;
const NAVIGATION_TIMEOUT_MS = 30_000;
const SCREENSHOT_TIMEOUT_MS = 5000;
const WAIT_TIMEOUT_MS = { min: 250, max: 30_000, usual: 10_000 };
const WAIT_POLL_MS = 250;
const JPEG_QUALITY = { min: 1, max: 100, usual: 80 };
const MAX_SCREENSHOT_BYTES = 8_388_608;
const MAX_UPLOADS = 10;
const DEFAULT_SCROLL_Y = 600;
const WOULD_SEND_AGAIN =
  'Not reloaded: this page is the answer to a sent form, and a reload would send the form again. ' +
  'To see what is stored now, navigate to a page that shows it.';

/**
 * The assert functions report by throwing, so a normal return means go on. assertReplaceable has
 * to be awaited, or a load would start before its answer is known.
 */
interface PageAccess {
  page: PageView;
  session: BrowserPageSession;
  signal: AbortSignal;
  /** What the agent knew when it decided on the call. */
  decision: Decision;
  /** Call this when the agent itself has gone to an address. */
  noteAddress(address: string): void;
  /** Fails while the user is active in the tab, and when they have led it to a file outside the workspace. */
  assertAllowed(): void;
  /** Fails while the user would lose text with the page. */
  assertReplaceable(): Promise<void>;
}

/** A tool call whose arguments have been checked, ready for its turn on the tab. */
export interface PageOperation {
  timeoutMs: number;
  /** It only leads away from the shown page, so it is allowed on one that the agent may not read. */
  leavesPage?: boolean;
  run(access: PageAccess): Promise<object>;
}

/** @param workspace Gives the workspace folder; fails when the runtime is gone. */
type PageTool = (args: Arguments, workspace: () => string) => PageOperation | Promise<PageOperation>;

/** The tools that act on a leased page, by name. */
export const PAGE_TOOLS = new Map<string, PageTool>(
  Object.entries({
    browser_navigate: navigate,
    browser_reload: reload,
    browser_snapshot: (args) => {
      const fromLine = optionalNumber(args, 'fromLine');
      return operation(({ session, signal, decision }) => session.snapshot(signal, fromLine, decision));
    },
    browser_click: (args) => {
      const ref = requiredText(args, 'ref');
      return operation(async ({ session, signal }) => ({ clicked: ref, ...(await session.click(ref, signal)) }));
    },
    browser_hover: (args) => {
      const ref = requiredText(args, 'ref');
      return operation(async ({ session, signal }) => ({ hovered: ref, ...(await session.hover(ref, signal)) }));
    },
    browser_type: type,
    browser_press_key: (args) => {
      const key = requiredText(args, 'key');
      return operation(async ({ session, signal, decision }) => {
        await session.pressKey(key, decision, signal);
        return { pressed: key };
      });
    },
    browser_scroll: scroll,
    browser_wait_for: waitFor,
    browser_screenshot: screenshot,
    browser_upload: upload,
    browser_console: (args) => operation(({ session, signal }) => session.readConsole(args.clear === true, signal)),
    browser_network: (args) => operation(({ session, signal }) => session.readNetwork(args.clear === true, signal)),
  } satisfies Record<string, PageTool>),
);

function operation(run: PageOperation['run'], timeoutMs = OPERATION_TIMEOUT_MS): PageOperation {
  return { timeoutMs, run };
}

async function navigate(args: Arguments, workspace: () => string): Promise<PageOperation> {
  const url = requiredText(args, 'url');
  // Both address checks come before the operation exists, so a refused address leaves the shown
  // page and its references as they were. checkFileUrl reports through its return value, hence the
  // throw below.
  await checkAgentUrl(url, workspace());
  const fileError = checkFileUrl(url);
  if (fileError) throw invalidRequest(fileError);
  return {
    timeoutMs: NAVIGATION_TIMEOUT_MS,
    leavesPage: true,
    async run({ page, session, signal, noteAddress, assertReplaceable }) {
      await assertReplaceable();
      // Comes after assertReplaceable, so that a refusal leaves the references usable, and before
      // the load, so that references to the old page are not used on the new one.
      session.invalidateReferences();
      const loading = page.loadUrl(url).catch((error: unknown) => Promise.reject(loadFailure(error, url)));
      await raceWithAbort(loading, signal, () => stopLoading(page, 'Navigation'));
      // Reached only when the load has succeeded, since a failed or aborted one throws above. It
      // gets the address asked for, while the answer prefers page.url, which can differ after a
      // redirect.
      noteAddress(url);
      return { url: page.url || url };
    },
  };
}

function reload(args: Arguments): PageOperation {
  return operation(async ({ page, session, signal, assertReplaceable }) => {
    if (page.isFormAnswer()) throw new BrowserAutomationError('NAVIGATION_FAILED', WOULD_SEND_AGAIN);
    await assertReplaceable();
    session.invalidateReferences();
    const subscriptions: (() => void)[] = [];
    // The executor runs at once, so both listeners are in place before page.reload starts, and
    // subscriptions is filled before the finally block needs it. The first event that settles the
    // promise decides; later ones have no effect.
    const reloaded = new Promise<void>((resolve, reject) => {
      subscriptions.push(
        page.on('did-stop-loading', resolve),
        page.on('did-fail-load', ({ code, description }) => {
          // An aborted load does not reject: the promise then waits for did-stop-loading or for
          // the signal.
          if (code === ABORTED_LOAD) return;
          reject(new BrowserAutomationError('NAVIGATION_FAILED', description || `Reload failed (${code})`));
        }),
      );
      page.reload({ ignoreCache: Boolean(args.ignoreCache) });
    });
    try {
      await raceWithAbort(reloaded, signal, () => stopLoading(page, 'Reload'));
    } finally {
      // Runs after success, failure and abort alike; otherwise each reload would leave two more
      // listeners on the page.
      for (const unsubscribe of subscriptions) unsubscribe();
    }
    return { url: page.url || BLANK_URL };
  }, NAVIGATION_TIMEOUT_MS);
}

/**
 * Serves as the abort callback of raceWithAbort: it stops the load in the page, which could
 * otherwise go on after the call has failed, and returns the error instead of throwing it.
 */
function stopLoading(page: PageView, label: string): Error {
  page.stop();
  return abortedError(label);
}

function type(args: Arguments): PageOperation {
  const ref = requiredText(args, 'ref');
  const { text } = args;
  // requiredText would not do here: it trims and refuses blanks, but spaces in typed text count
  // and an empty text is valid.
  if (typeof text !== 'string') throw invalidRequest('text must be a string');
  const submitted = args.submit === true;
  return operation(async ({ session, signal }) => {
    await session.type(ref, text, args.clear !== false, submitted, signal);
    return { typed: ref, submitted };
  });
}

function scroll(args: Arguments): PageOperation {
  const deltaX = optionalNumber(args, 'deltaX') ?? 0;
  // An explicit 0 is kept, so deltaX 300 with deltaY 0 moves sideways only; without deltaY the
  // same call would also ask for 600 down.
  const deltaY = optionalNumber(args, 'deltaY') ?? DEFAULT_SCROLL_Y;
  return operation(async ({ session, signal }) => {
    await session.scroll(deltaX, deltaY, signal);
    return { deltaX, deltaY };
  });
}

function waitFor(args: Arguments): PageOperation {
  const text = optionalText(args, 'text');
  const urlContains = optionalText(args, 'urlContains');
  const timeoutMs = limitedNumber(args, 'timeoutMs', WAIT_TIMEOUT_MS);
  if (!text && !urlContains) throw invalidRequest('wait_for requires text or urlContains');
  return operation(async ({ page, session, signal, assertAllowed }) => {
    while (!signal.aborted) {
      // Asked again in each round, because the user can become active in the tab during the wait.
      assertAllowed();
      // The engine holds every command back until a slow server has sent the next document.
      const found = text ? await session.find(text, signal, timeoutMs) : undefined;
      const url = page.url || BLANK_URL;
      if (found?.line !== 0 && url.includes(urlContains ?? '')) return { matched: true, url, ...found };
      await raceWithAbort(sleep(WAIT_POLL_MS), signal, () => abortedError('Wait'));
    }
    throw abortedError('wait_for');
  }, timeoutMs);
}

function screenshot(args: Arguments): PageOperation {
  const format = optionalText(args, 'format') ?? 'png';
  if (format !== 'png' && format !== 'jpeg') {
    throw new BrowserAutomationError('UNSUPPORTED', 'Only png and jpeg viewport screenshots are supported');
  }
  const quality = Math.round(limitedNumber(args, 'quality', JPEG_QUALITY));
  return operation(async (access) => {
    const image = await capture(access, format, quality);
    // Counts the raw bytes. The base64 text below is a third longer, so a picture just at the
    // limit of 8388608 bytes becomes about 11.2 million characters.
    if (image.length > MAX_SCREENSHOT_BYTES) {
      throw new BrowserAutomationError('UNSUPPORTED', `Screenshot exceeds ${MAX_SCREENSHOT_BYTES} bytes`, {
        suggestedAction: 'use_jpeg',
      });
    }
    const size = format === 'png' ? pngSize(image) : jpegSize(image);
    return { image: image.toString('base64'), mimeType: `image/${format}`, ...size };
  }, SCREENSHOT_TIMEOUT_MS);
}

/** Through the debugger, and when that fails through the shell. */
async function capture({ page, session, signal }: PageAccess, format: ScreenshotFormat, quality: number) {
  try {
    return await session.captureScreenshot(format, quality, signal);
  } catch (error) {
    const image = await raceWithAbort(page.capture(), signal, () => abortedError('Screenshot'));
    // An empty picture means that the fallback gave nothing either, so the caller gets the first
    // error, from the debugger.
    if (image.isEmpty()) throw error;
    return format === 'png' ? image.toPng() : image.toJpeg(quality);
  }
}

async function upload(args: Arguments, workspace: () => string): Promise<PageOperation> {
  const ref = requiredText(args, 'ref');
  if (!Array.isArray(args.files) || args.files.length < 1 || args.files.length > MAX_UPLOADS) {
    throw invalidRequest(`files must contain between 1 and ${MAX_UPLOADS} workspace file paths`);
  }
  const directory = workspace();
  if (!directory) throw new BrowserAutomationError('RUNTIME_NOT_FOUND', 'Browser runtime has no workspace directory');
  // Promise.all keeps the order of the files and fails as soon as one is refused, so an upload is
  // never started with only some of them. The session gets what the check returned, not the raw
  // arguments.
  const files = await Promise.all(args.files.map((file) => checkWorkspaceFile(file, directory)));
  return operation(async ({ session, signal }) => {
    await session.upload(ref, files, signal);
    return { uploaded: files.length };
  });
}
