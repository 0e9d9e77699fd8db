import { type PageTarget, scriptValue } from '../chromium/page-target.ts';
import type { EventPayload, ProtocolClient, ProtocolSession } from '../chromium/protocol-client.ts';
import { withUnseenPage } from '../chromium/unseen-page.ts';
import { Emitter } from '../emitter.ts';
import clipboardScript from '../in-page/views/clipboard-writes.ts?page-script';
import frameScript from '../in-page/views/foreign-frame.ts?page-script';
import pictureScript from '../in-page/views/picture-copy.ts?page-script';
import type { Rectangle } from '../shell.ts';
import { type ClipboardContent, FRAME_BINDING, type FrameReport } from './view-calls.ts';

/** The script context in which the shell's script runs. The page's own scripts cannot reach it. */
const WORLD = 'shell';

/** An empty document whose address counts as secure. */
const SECURE_DOCUMENT = 'file:///dev/null';

/** The part of a page that one process draws: the page itself, or a frame from another site. */
interface FrameProcess {
  frameId: string;
  session: ProtocolSession;
  parent: FrameProcess | null;
}

/** The shell's script in one document. */
export interface FrameScript {
  process: FrameProcess;
  contextId: number;
}

/** What a file field takes. Of a folder, the page gets all files. */
export type WantedFiles = 'one' | 'several' | 'folder';

export interface FileChooser {
  wanted: WantedFiles;
  fill(files: string[]): void;
}

export interface WantedWindow {
  /** By which the page can use the same window again, or "". */
  name: string;
  /**
   * After a click with Control or the middle button, the window itself does not tell who has asked for it. `decided` resolves
   * when the browser has opened or refused it.
   */
  clicked?: { frameId: string; url: string; decided: Promise<unknown> };
}

interface FrameEvents {
  report: { report: FrameReport; from: FrameScript };
  'file-chooser': FileChooser;
  /** The page wants a window. The browser may refuse it. */
  'window-wanted': WantedWindow;
  /** A frame of the page shows another document, or another place in it. `asked`: a link or a form has led there. */
  'frame-navigated': { asked: boolean };
  'download-begun': EventPayload<'Page.downloadWillBegin'>;
  'download-progress': EventPayload<'Page.downloadProgress'>;
}

/** Sets up the page of a view and each of its frames, also those in other processes, before their scripts run. */
export class ViewFrames extends Emitter<FrameEvents> {
  /** The frames whose next document a link or a form leads to. */
  private readonly ledOn = new Set<string>();
  /** The documents that exist now, by the unique ids of their contexts for the shell's script. */
  private readonly documents = new Map<string, { frameId: string; session: ProtocolSession }>();
  private caretShown = false;

  constructor(
    private readonly target: PageTarget,
    private readonly mayLoadFile: (url: string) => boolean,
  ) {
    super();
  }

  setUp(): Promise<unknown> {
    return this.follow({ frameId: this.target.id, session: this.target.session, parent: null });
  }

  /** A headless page always has the focus, also while the user types elsewhere. Only its caret can be hidden then. */
  showCaret(shown: boolean): void {
    this.caretShown = shown;
    for (const [id, { session }] of this.documents) this.applyCaret(session, id);
  }

  /** After a Tab or a key for a reload: whether the page has used it for something of its own. */
  hasHandledKey(): Promise<boolean> {
    return this.isTrueInAny('pageScript.takeHandledKey()');
  }

  /** Whether one of the documents would warn its user before it is left. After `limitMs`, a script that still runs is ended. */
  asksToStay(limitMs: number): Promise<boolean> {
    return this.isTrueInAny('pageScript.asksToStay()', limitMs);
  }

  private isTrueInAny(expression: string, timeout?: number): Promise<boolean> {
    const answers = Array.from(this.documents, async ([uniqueContextId, { session }]) => {
      const answer = scriptValue(await session.send('Runtime.evaluate', { expression, uniqueContextId, timeout }));
      if (answer !== true) throw new Error('This document has said no.');
    });
    return Promise.any(answers).then(
      () => true,
      () => false,
    );
  }

  /**
   * Runs calls of the shell's script in the document that a frame shows now. They give undefined when that document has gone.
   * `userGesture`: as if the user had acted, which also allows the page another window.
   */
  scriptOf(frameId: string): (call: string, userGesture?: boolean) => Promise<unknown> {
    const [uniqueContextId, document] = [...this.documents].findLast(([, each]) => each.frameId === frameId) ?? [];
    const options = { uniqueContextId, returnByValue: true };
    return async (call, userGesture) =>
      document?.session
        .send('Runtime.evaluate', { expression: `pageScript.${call}`, userGesture, ...options })
        .then(scriptValue)
        .catch(() => undefined);
  }

  private applyCaret(session: ProtocolSession, uniqueContextId: string): void {
    session.post('Runtime.evaluate', { expression: `pageScript.showCaret(${this.caretShown})`, uniqueContextId });
  }

  private follow(process: FrameProcess): Promise<unknown> {
    const { session } = process;
    session.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
      const child = this.target.client.session(sessionId);
      if (targetInfo.type === 'iframe') {
        // This fails when the frame is removed meanwhile.
        this.follow({ frameId: targetInfo.targetId, session: child, parent: process }).catch(() => undefined);
      }
      child.post('Runtime.runIfWaitingForDebugger');
    });
    const forgetAll = () => {
      for (const [id, document] of this.documents) if (document.session === session) this.documents.delete(id);
    };
    session.onEnd(forgetAll);
    session.on('Runtime.executionContextsCleared', forgetAll);
    session.on('Runtime.executionContextDestroyed', (gone) => this.documents.delete(gone.executionContextUniqueId));
    session.on('Runtime.executionContextCreated', ({ context: { uniqueId, name, auxData } }) => {
      if (name !== WORLD) return;
      this.documents.set(uniqueId, { frameId: auxData.frameId, session });
      if (this.caretShown) this.applyCaret(session, uniqueId);
    });
    session.on('Runtime.bindingCalled', ({ name, payload, executionContextId: contextId }) => {
      if (name === FRAME_BINDING) this.emit('report', { report: JSON.parse(payload), from: { process, contextId } });
    });
    session.on('Page.fileChooserOpened', ({ backendNodeId, mode }) => {
      const fill = (files: string[]) => session.post('DOM.setFileInputFiles', { backendNodeId, files });
      const open = ({ node: { attributes = [] } }: { node: { attributes?: string[] } }) => {
        const files = mode === 'selectMultiple' ? 'several' : 'one';
        this.emit('file-chooser', { wanted: attributes.includes('webkitdirectory') ? 'folder' : files, fill });
      };
      // This fails when the field has gone.
      session.send('DOM.describeNode', { backendNodeId }).then(open, () => undefined);
    });
    // Resolves when the browser has carried out what the page has just reported.
    const untilDone = () => session.send('Runtime.evaluate', { expression: '0' }).catch(() => undefined);
    session.on('Page.frameNavigated', ({ frame }) => {
      if (frame.id === this.target.id) return;
      const asked = this.ledOn.delete(frame.id);
      // The page reports this before the browser's history has the document.
      void untilDone().then(() => this.emit('frame-navigated', { asked }));
    });
    session.on('Page.navigatedWithinDocument', ({ frameId }) => {
      if (frameId !== this.target.id) this.emit('frame-navigated', { asked: true });
    });
    session.on('Page.windowOpen', ({ windowName }) => {
      this.emit('window-wanted', { name: windowName === '_blank' ? '' : windowName });
    });
    session.on('Page.frameRequestedNavigation', ({ frameId, reason, url, disposition }) => {
      if (reason === 'anchorClick' || reason.startsWith('formSubmission')) this.ledOn.add(frameId);
      if (disposition === 'newTab' || disposition === 'newWindow')
        this.emit('window-wanted', { name: '', clicked: { frameId, url, decided: untilDone() } });
    });
    session.on('Page.downloadWillBegin', (download) => this.emit('download-begun', download));
    session.on('Page.downloadProgress', (progress) => this.emit('download-progress', progress));
    session.on('Fetch.requestPaused', (paused) => this.passFile(session, paused));

    return Promise.all([
      session.send('Page.enable'),
      session.send('Page.setInterceptFileChooserDialog', { enabled: true }),
      // A binding reaches new documents only while this is on.
      session.send('Runtime.enable'),
      session.send('Runtime.addBinding', { name: FRAME_BINDING, executionContextName: WORLD }),
      session.send('Page.addScriptToEvaluateOnNewDocument', {
        source: `${frameScript}\npageScript.start();`,
        worldName: WORLD,
        // A frame without an address of its own already has its document.
        runImmediately: true,
      }),
      session.send('Page.addScriptToEvaluateOnNewDocument', {
        source: `(() => { ${clipboardScript}\npageScript.announceClipboardWrites(); pageScript.announceForms(); })();`,
      }),
      session.send('Fetch.enable', { patterns: [{ urlPattern: 'file:*' }] }),
      session.send('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true }),
    ]);
  }

  private passFile(session: ProtocolSession, paused: EventPayload<'Fetch.requestPaused'>): void {
    const { requestId, request, frameId, resourceType } = paused;
    const isThePage = resourceType === 'Document' && frameId === this.target.id;
    if (isThePage || this.mayLoadFile(request.url)) session.post('Fetch.continueRequest', { requestId });
    else session.post('Fetch.failRequest', { requestId, errorReason: 'AccessDenied' });
  }
}

/** Puts a content into the clipboard of the views' browser. Only a page can do that, and its scripts do not notice. */
export async function fillClipboard(
  { id: frameId, session, client }: PageTarget,
  { text, html, picture }: ClipboardContent,
): Promise<void> {
  const { executionContextId } = await session.send('Page.createIsolatedWorld', { frameId, worldName: WORLD });
  const expression = `pageScript.fillClipboard(${JSON.stringify({ text, html })})`;
  await session.send('Runtime.evaluate', { expression, contextId: executionContextId, userGesture: true });
  if (picture) await copyPicture(client, picture, html);
}

/** An event can put no picture into the clipboard, and the browser's other way is closed to pages without HTTPS. */
function copyPicture(client: ProtocolClient, picture: string, html: string): Promise<unknown> {
  const expression = `${pictureScript}\npageScript.copyPicture("${picture}", ${JSON.stringify(html)})`;
  return withUnseenPage(client, async (session) => {
    await session.send('Page.navigate', { url: SECURE_DOCUMENT });
    // Only a page with the focus may copy.
    await session.send('Emulation.setFocusEmulationEnabled', { enabled: true });
    return scriptValue(await session.send('Runtime.evaluate', { expression, awaitPromise: true, userGesture: true }));
  });
}

/** The position in the page of the field from a script's last report. Rejects when the field no longer exists. */
export async function boxOfField({ process, contextId }: FrameScript): Promise<Rectangle> {
  const { session } = process;
  const { objectId } = (await session.send('Runtime.evaluate', { expression: 'pageScript.field()', contextId })).result;
  const { border, width, height } = (await session.send('DOM.getBoxModel', { objectId })).model;
  if (objectId) session.post('Runtime.releaseObject', { objectId });
  let [x = 0, y = 0] = border;
  // Each process measures from its own corner.
  for (let frame = process; frame.parent; frame = frame.parent) {
    const outer = frame.parent.session;
    const { backendNodeId } = await outer.send('DOM.getFrameOwner', { frameId: frame.frameId });
    const [left = 0, top = 0] = (await outer.send('DOM.getBoxModel', { backendNodeId })).model.content;
    x += left;
    y += top;
  }
  return { x, y, width, height };
}
