import { readFile, stat } from 'node:fs/promises';
import { setTimeout as pause } from 'node:timers/promises';
import { fieldsOf } from '@velmor/shared/is-record';
import {
  EDIT_FAILURES,
  EDIT_LIMITS,
  type EditElementSelection,
  type EditEligibility,
  type EditSaveResult,
  type FileChanges,
} from '@velmor/shared/page-editing';
import type { BrowserTabRecord } from '../tabs/browser-tab.ts';
import { checkEditSelector, checkStyle, normalizePickedElement } from './edit-checks.ts';
import { checkEditEligibility } from './edit-eligibility.ts';
import { checkUnchanged, type EditSession, replaceEditedFile, sha256Hex } from './edited-file.ts';
import { callDocument, callEdits, callPicker, type EditedPage, type ElementEdit } from './page-calls.ts';

const RELOAD_TIMEOUT_MS = 10_000;
/** A page whose script never ends cannot be saved, and must still close. */
const LAST_SAVE_LIMIT_MS = 5000;

export const PAGE_NOT_READY = 'Browser page is not ready';

export interface EditRequest {
  /** The runtime and the tab. */
  key: string;
  url: string;
  workspacePath: string;
  webContents: EditedPage;
  tab: BrowserTabRecord;
}

interface OpenSession extends EditSession {
  /** The first one. */
  request: EditRequest;
}

/** Edits workspace pages in their tabs. The edited file is read in the page, and a session only stores its path. */
export class EditModeController {
  private readonly sessions = new Map<string, OpenSession>();
  /** The end of the last step for each key with work in progress. */
  private readonly turns = new Map<string, Promise<unknown>>();

  eligibility(url: string, workspacePath: string): Promise<EditEligibility> {
    return checkEditEligibility(url, workspacePath);
  }

  hasSession(key: string): boolean {
    return this.sessions.has(key);
  }

  endSession(key: string): void {
    const session = this.sessions.get(key);
    if (session) session.request.tab.isEdited = false;
    this.sessions.delete(key);
  }

  /**
   * Call this before a tab ends, or without a key before the program ends: the automatic saves lag behind the user, by
   * seconds in a large page. Never fails.
   */
  async saveLastEdits(onlyKey?: string): Promise<void> {
    const edited = [...this.sessions].filter(([key]) => onlyKey === undefined || key === onlyKey);
    if (edited.length === 0) return;
    const saves = edited.map(([, { request }]) => this.save({ ...request, url: request.webContents.url }, false));
    await Promise.race([Promise.allSettled(saves), pause(LAST_SAVE_LIMIT_MS, undefined, { ref: false })]);
  }

  /** Waits for the user's next click. The first pick of a tab opens its session. */
  async pickElement({ hint, ...request }: EditRequest & { hint: string }): Promise<EditElementSelection | null> {
    const { key, webContents } = request;
    const { answer } = await this.inTurn(key, async () => {
      const eligibility = await this.eligibility(request.url, request.workspacePath);
      if (!eligibility.editable) throw new Error('Only workspace HTML files can be edited');
      let session = this.sessions.get(key);
      if (!session) {
        session = { ...(await openSession(eligibility.filePath, webContents)), request };
        this.sessions.set(key, session);
        request.tab.isEdited = true;
        webContents.on('destroyed', () => this.endSession(key));
      }
      await giveFile(session, webContents);
      // Wrapped, so that the turn ends before the user has clicked.
      return { answer: callPicker(webContents, 'pick', hint) };
    });
    const selection = normalizePickedElement(await answer);
    if (selection && selection.kind !== 'none') webContents.focus();
    return selection;
  }

  cancelPicker(key: string, webContents: EditedPage, exit = false, revert = false): Promise<void> {
    return this.inTurn(key, async () => {
      await callPicker(webContents, 'cancelPicker').catch(ignorePageFailure);
      if (revert) await callEdits(webContents, 'revert').catch(ignorePageFailure);
      if (!exit) return;
      // The panel may close without finishing the element. No save would follow what the user types then.
      await this.finishCurrentElement(webContents).catch(ignorePageFailure);
      this.endSession(key);
    });
  }

  /** Writes what the user has changed to the page's file. An automatic save does so only after a change. */
  save(request: EditRequest, manual = true): Promise<EditSaveResult> {
    return this.inTurn(request.key, async () => {
      const session = this.sessions.get(request.key);
      if (!session) throw new Error(EDIT_FAILURES.sessionExpired);
      return this.write(session, request, manual);
    });
  }

  async finishCurrentElement(webContents: EditedPage): Promise<void> {
    await callDocument(webContents, 'finishInlineEditScript');
  }

  async applyStyle(webContents: EditedPage, selector: string, property: unknown, value: string): Promise<void> {
    checkEditSelector(selector);
    checkStyle(property, value);
    await edit(webContents, 'applyStyle', selector, property, value);
  }

  async applyText(webContents: EditedPage, selector: string, text: string): Promise<void> {
    checkEditSelector(selector);
    if (text.length > EDIT_LIMITS.text) throw new Error('Element text is too long');
    await edit(webContents, 'applyText', selector, text);
  }

  async applyLink(webContents: EditedPage, selector: string, text: string, href: string): Promise<void> {
    checkEditSelector(selector);
    if (text.length > EDIT_LIMITS.text || href.length > EDIT_LIMITS.address)
      throw new Error('Link content is too long');
    await edit(webContents, 'applyLink', selector, text, href);
  }

  async applyImage(webContents: EditedPage, selector: string, src: string, alt: string): Promise<void> {
    checkEditSelector(selector);
    if (src.length > EDIT_LIMITS.address || alt.length > EDIT_LIMITS.text) throw new Error('Image content is too long');
    await edit(webContents, 'applyImage', selector, src, alt);
  }

  async applyOuterHtml(webContents: EditedPage, selector: string, html: string): Promise<void> {
    checkEditSelector(selector);
    if (html.trim() === '' || html.length > EDIT_LIMITS.html) throw new Error('Element HTML is empty or too long');
    await edit(webContents, 'applyOuterHtml', selector, html);
  }

  async removeElement(webContents: EditedPage, selector: string): Promise<void> {
    checkEditSelector(selector);
    await edit(webContents, 'removeElement', selector);
  }

  private async write(
    session: OpenSession,
    { key, url, workspacePath, webContents }: EditRequest,
    manual: boolean,
  ): Promise<EditSaveResult> {
    const eligibility = await this.eligibility(url, workspacePath);
    if (!eligibility.editable || eligibility.filePath !== session.filePath) throw new Error(EDIT_FAILURES.pageLeft);
    checkUnchanged(session, await readFile(session.filePath));
    const changes = (await callDocument(webContents, 'fileChanges', manual)) as FileChanges | null;
    if (!changes) return { sourceHash: session.sourceHash, skipped: true };
    // The parser is large, and only a save needs it.
    const { changedFile } = await import('./changed-file.ts');
    const content = changedFile(changes);
    await replaceEditedFile(session, content);
    const sourceHash = sha256Hex(content);
    if (this.sessions.get(key) === session) this.sessions.set(key, { ...session, sourceHash });
    await callDocument(webContents, 'noteSave', sourceHash, changes.unsaved, manual).catch(ignorePageFailure);
    return { sourceHash };
  }

  /** Opening a session may need a reload. A save or a cancel that arrives meanwhile must wait for it. */
  private inTurn<Result>(key: string, step: () => Promise<Result>): Promise<Result> {
    const result = (this.turns.get(key) ?? Promise.resolve()).then(step);
    const end: Promise<unknown> = Promise.allSettled([result]).then(
      () => this.turns.get(key) === end && this.turns.delete(key),
    );
    this.turns.set(key, end);
    return result;
  }
}

/** The tab may show an older version than the file holds, which the first save would write over the newer one. */
async function openSession(filePath: string, page: EditedPage): Promise<EditSession> {
  const sourceHash = sha256Hex(await readFile(filePath));
  // A file that was moved here keeps its time of modification.
  const { mtimeMs, ctimeMs } = await stat(filePath);
  const { loadedAt, fileHash } = fieldsOf(await callDocument(page, 'describeDocument'));
  if (fileHash !== sourceHash && Math.max(mtimeMs, ctimeMs) >= Number(loadedAt)) {
    // The user is told to reload the page, and the panel asks before it does so.
    if (await page.asksToStay()) throw new Error(EDIT_FAILURES.changedOutside);
    await reload(page);
  }
  return { filePath, sourceHash };
}

/** Lets the page read the file, unless it has done so in this document. */
async function giveFile(session: EditSession, page: EditedPage): Promise<void> {
  const { fileHash } = fieldsOf(await callDocument(page, 'describeDocument'));
  if (fileHash === session.sourceHash) return;
  const source = await readFile(session.filePath);
  checkUnchanged(session, source);
  await callDocument(page, 'readFile', source.toString('base64'), session.sourceHash);
}

function reload(page: EditedPage): Promise<void> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => {
      stopListening();
      reject(new Error(PAGE_NOT_READY));
    }, RELOAD_TIMEOUT_MS);
    const stopListening = page.on('dom-ready', () => {
      clearTimeout(timer);
      stopListening();
      resolve();
    });
    page.reload();
  });
}

async function edit(page: EditedPage, name: ElementEdit, ...values: unknown[]): Promise<void> {
  const outcome = await callEdits(page, name, ...values);
  if (outcome !== true) throw new Error(typeof outcome === 'string' ? outcome : PAGE_NOT_READY);
}

/** The page's own scripts can break ours. Where only the page's marks depend on it, that stops nothing. */
function ignorePageFailure(): undefined {
  return undefined;
}
