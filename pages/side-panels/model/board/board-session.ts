import type { BoardDocument } from '@velmor/shared/board-document';
import { fieldsOf } from '@velmor/shared/is-record';
import { createStore } from 'zustand/vanilla';
import { messageOf } from '../../../shell/base/error-message.ts';
import { showHudToast } from '../../../shell/base/hud-toast.ts';
import { i18n } from '../../../shell/base/translation.ts';
import { eventHub } from '../../../shell/host/event-hub.ts';
import { sendToHost } from '../../../shell/host/page-bridge.ts';
import { BoardAutosaveScheduler } from './board-autosave.ts';
import { BoardRequestError, boardClient } from './board-client.ts';
import { memoryOf } from './board-memory.ts';
import {
  boardFingerprint,
  boardScene,
  buildPendingBoard,
  type CanvasContent,
  isUnfinishedPicture,
  sceneUpdate,
} from './board-scene.ts';

const POLL_INTERVAL_MS = 1500;
/** Between attempts to store the edits of a closed board that could be written nowhere. */
const RETRY_INTERVAL_MS = 5000;

export type BoardEditorStatus = 'loading' | 'saved' | 'dirty' | 'saving' | 'conflict' | 'error';

export interface BoardView {
  /** The last board known to be stored. Its revision is the base of the next save. */
  baseBoard: BoardDocument | null;
  status: BoardEditorStatus;
  message: string | null;
  /** Unlike the status, it lasts through further edits and attempts to save them. */
  inConflict: boolean;
  recoveryPath: string | null;
}

/** The canvas gives elements new versions while it takes them in, so only it can say what "unchanged" looks like. */
export interface BoardCanvasHandle {
  /** The board that it started from. */
  initialBoard: BoardDocument;
  content(): CanvasContent;
  replaceScene(scene: CanvasContent): void;
  /** Whether damaged elements of the board are not in the canvas, so that the next save drops them. */
  leavesOut(board: BoardDocument): boolean;
}

/** One open board: loads it, saves the user's drawing, follows changes from outside, and never overwrites those. */
export class BoardSession {
  readonly view = createStore<BoardView>(() => ({
    baseBoard: null,
    status: 'loading',
    message: null,
    inConflict: false,
    recoveryPath: null,
  }));
  readonly scheduler = new BoardAutosaveScheduler(() => void this.saveBoard());

  private readonly editorId = crypto.randomUUID();
  /** Whether the host waits for this editor before the program ends. */
  private hostWaits = false;
  private canvas: BoardCanvasHandle | null = null;
  /** The canvas's content while it has edits that are not stored. */
  private unsaved: CanvasContent | null = null;
  /** As the canvas last reported them. It changes these objects when it finishes a picture. */
  private elements: CanvasContent['elements'] = [];
  private editGeneration = 0;
  /** Of the content that the last save has sent. */
  private sentGeneration = 0;
  private lastFingerprint = '';
  private applyingScene = false;
  private pendingExternalBoard: BoardDocument | null = null;
  private inflightSave: Promise<BoardDocument | null> | null = null;
  private lastSaveFailed = false;
  /** The recovery copy of the unsaved edits. */
  private copyPath: string | undefined;
  /** Of the content in that copy. */
  private copiedGeneration = 0;
  private polling = false;
  /** Of the file as the last poll read it. */
  private polledStamp: string | null = null;
  /** Undefined while the session is not open. */
  private pollTimer: ReturnType<typeof setInterval> | undefined;

  /** @param path Changes when the file is renamed, so that a last save finds it. */
  constructor(public path: string) {}

  get baseBoard(): BoardDocument | null {
    return this.view.getState().baseBoard;
  }

  open(): void {
    this.pollTimer = setInterval(() => void this.poll(), POLL_INTERVAL_MS);
    eventHub.on('board:saveNow', this.saveBeforeQuit);
    void this.loadBoard();
  }

  /**
   * Saves one last time. Notices can no longer be shown, so edits that cannot be saved are written to a recovery copy.
   * On a full disk neither is possible, and the attempts go on until there is room.
   */
  async close(): Promise<void> {
    clearInterval(this.pollTimer);
    this.pollTimer = undefined;
    eventHub.off('board:saveNow', this.saveBeforeQuit);
    if (this.elements.some(isUnfinishedPicture)) showHudToast(i18n.t('halden.board.pictureUnfinished'));
    await this.saveOrKeepCopy();
    if (this.isKept()) return;
    while (!this.isKept()) {
      await new Promise((resolve) => setTimeout(resolve, RETRY_INTERVAL_MS));
      // When it fails, it writes a copy.
      await this.saveAll();
    }
    if (this.copyPath) showHudToast(i18n.t('halden.board.recoveryCreated', { path: this.copyPath }));
  }

  /**
   * The page may be gone before any answer arrives, so edits whose save is likely to fail go straight to a copy. So do
   * those made during a running save, because the next one can only start after its answer.
   */
  async saveBeforeUnload(): Promise<void> {
    const isBehind = this.inflightSave !== null && this.sentGeneration !== this.editGeneration;
    await (this.lastSaveFailed || this.pendingExternalBoard || isBehind ? this.keepCopy() : this.saveBoard());
  }

  setMessage(message: string | null): void {
    this.view.setState({ message });
  }

  async loadBoard(): Promise<void> {
    this.view.setState({ status: 'loading' });
    try {
      const board = await boardClient.read(this.path);
      if (!this.unsaved) this.applyLoadedBoard(board);
      void this.showEarlierCopy();
    } catch (error) {
      const message = codeOf(error) === 'BOARD_NOT_FOUND' ? i18n.t('halden.board.missing') : messageOf(error);
      this.view.setState({ status: 'error', message });
    }
  }

  /** The last editor may have written a copy when the window closed, and could no longer say so. */
  private async showEarlierCopy(): Promise<void> {
    const copy = await boardClient.findRecoverySnapshot(this.path).catch(() => null);
    if (copy && !this.view.getState().recoveryPath) this.view.setState({ recoveryPath: copy });
  }

  /** Starts counting changes. */
  attachCanvas(canvas: BoardCanvasHandle): void {
    this.canvas = canvas;
    this.rememberContent(canvas);
    // A newer revision may have arrived while the canvas was starting.
    if (this.baseBoard && this.baseBoard !== canvas.initialBoard) this.push(canvas.initialBoard, this.baseBoard);
    if (boardScene(canvas.initialBoard).elements.some(isUnfinishedPicture)) {
      this.setMessage(i18n.t('halden.board.pictureUnfinished'));
    }
    this.warnOfDamage();
  }

  canvasChanged(content: CanvasContent): void {
    if (!this.canvas || this.applyingScene) return;
    const fingerprint = boardFingerprint(content.elements, content.files);
    if (fingerprint === this.lastFingerprint) return;
    this.lastFingerprint = fingerprint;
    this.elements = content.elements;
    this.tellUnsaved(true);
    this.unsaved = content;
    this.editGeneration += 1;
    if (this.view.getState().status !== 'dirty') this.view.setState({ status: 'dirty' });
    this.scheduleSave();
  }

  /** Joins a running save. Returns the stored board, or null when the save failed. */
  saveBoard(): Promise<BoardDocument | null> {
    if (this.inflightSave !== null) return this.inflightSave;
    const [pendingBoard, base] = [this.pendingBoard(), this.baseBoard];
    if (!pendingBoard || !base) return Promise.resolve(base);
    this.inflightSave = this.store(pendingBoard, base).finally(() => {
      this.inflightSave = null;
    });
    return this.inflightSave;
  }

  /** Like `saveBoard`, but also stores the edits that a running save does not contain. */
  async saveAll(): Promise<BoardDocument | null> {
    await this.inflightSave;
    return this.saveBoard();
  }

  /** Resolves a conflict. The newer board is shown only when every local edit is in the recovery copy. */
  async preserveAndReload(): Promise<void> {
    await this.inflightSave;
    const pendingBoard = this.pendingBoard();
    if (!pendingBoard) return;
    const generation = this.editGeneration;
    this.scheduler.cancel();
    try {
      this.view.setState({ recoveryPath: await this.writeCopy(pendingBoard) });
      const latest = this.pendingExternalBoard ?? (await boardClient.read(this.path, this.baseBoard));
      await this.inflightSave;
      if (this.unsaved && generation === this.editGeneration) this.applyLoadedBoard(latest);
    } catch (error) {
      this.showConflict(messageOf(error));
    }
  }

  private readonly saveBeforeQuit = (): void => {
    if (this.unsaved) void this.saveOrKeepCopy();
  };

  private async saveOrKeepCopy(): Promise<void> {
    this.scheduler.cancel();
    await this.saveAll();
    await this.keepCopy();
    this.tellUnsaved(false);
  }

  private tellUnsaved(unsaved: boolean): void {
    if (unsaved === this.hostWaits) return;
    this.hostWaits = unsaved;
    sendToHost('board:setUnsaved', { editorId: this.editorId, unsaved });
  }

  private pendingBoard(): BoardDocument | null {
    if (!this.baseBoard || !this.unsaved) return null;
    const { webpages } = memoryOf(this.path, this.baseBoard.boardId);
    for (const card of this.baseBoard.extensions.webpages) webpages.set(card.id, card);
    return buildPendingBoard(this.baseBoard, this.unsaved, [...webpages.values()]);
  }

  private async keepCopy(): Promise<void> {
    const pendingBoard = this.pendingBoard();
    if (!pendingBoard) return;
    try {
      const path = await this.writeCopy(pendingBoard);
      showHudToast(i18n.t('halden.board.recoveryCreated', { path }));
    } catch (error) {
      showHudToast(`${i18n.t('halden.board.status.error')}: ${messageOf(error)}`);
    }
  }

  private async writeCopy(board: BoardDocument): Promise<string> {
    const generation = this.editGeneration;
    this.copyPath = await boardClient.writeRecoverySnapshot(this.path, board, this.copyPath);
    this.copiedGeneration = generation;
    return this.copyPath;
  }

  /** Whether every edit is in the board or in the recovery copy. */
  private isKept(): boolean {
    return !this.unsaved || this.copiedGeneration === this.editGeneration;
  }

  /** The user may draw on for long before the board can be saved again, and the program may end without notice. */
  private async backUp(): Promise<void> {
    const [pendingBoard, generation] = [this.pendingBoard(), this.editGeneration];
    if (!pendingBoard) return;
    await this.writeCopy(pendingBoard).catch(() => {
      // The copy that the user asks for, or that leaving makes, reports its failure.
    });
    if (generation !== this.editGeneration) this.scheduleSave();
  }

  private scheduleSave(): void {
    if (this.pollTimer !== undefined) this.scheduler.markDirty();
  }

  private async store(pendingBoard: BoardDocument, base: BoardDocument): Promise<BoardDocument | null> {
    this.sentGeneration = this.editGeneration;
    this.view.setState({ status: 'saving' });
    try {
      const stored = await boardClient.write(this.path, pendingBoard, base);
      this.lastSaveFailed = false;
      if (this.sentGeneration === this.editGeneration) {
        this.markSaved(stored);
      } else {
        this.view.setState({ baseBoard: stored, status: 'dirty', message: null, inConflict: false });
        this.scheduleSave();
      }
      return stored;
    } catch (error) {
      this.lastSaveFailed = true;
      this.showSaveFailure(error);
      // A busy board is saved a moment later.
      if (codeOf(error) !== 'BOARD_BUSY') await this.backUp();
      return null;
    }
  }

  private showSaveFailure(error: unknown): void {
    const code = codeOf(error);
    if (code === 'BOARD_BUSY') {
      this.showConflict(i18n.t('halden.board.busy'));
      this.scheduleSave();
    } else if (code === 'REVISION_CONFLICT' || this.pendingExternalBoard) {
      this.showConflict(i18n.t('halden.board.conflict'));
    } else if (code === 'IMAGE_TOO_LARGE') {
      this.view.setState({ status: 'error', message: i18n.t('halden.board.full'), inConflict: false });
    } else {
      const isMissing = code === 'BOARD_NOT_FOUND';
      const message = isMissing
        ? `${i18n.t('halden.board.missing')} ${i18n.t('halden.board.keptWhenClosed')}`
        : messageOf(error);
      this.view.setState({ status: 'error', message, inConflict: false });
    }
  }

  private showConflict(message: string): void {
    this.view.setState({ status: 'conflict', message, inConflict: true });
  }

  private async poll(): Promise<void> {
    const base = this.baseBoard;
    if (!base || this.inflightSave || this.polling) return;
    this.polling = true;
    try {
      // A board with pictures has many megabytes, and the page stands still while it takes them in.
      const stamp = await boardClient.fileStamp(this.path);
      if (stamp !== null && stamp === this.polledStamp) return;
      const board = await boardClient.read(this.path, base);
      // If a save came in between, the answer may be from that save. The next poll will show it.
      if (this.pollTimer === undefined || this.inflightSave || this.baseBoard !== base) return;
      this.polledStamp = stamp;
      if (isSameState(board, this.pendingExternalBoard ?? base)) return;
      if (this.unsaved) {
        this.pendingExternalBoard = board;
        this.showConflict(i18n.t('halden.board.externalConflict'));
      } else {
        this.applyLoadedBoard(board);
      }
    } catch {
      // The file may be in the middle of a rename or of an edit by hand. The next poll tries again.
    } finally {
      this.polling = false;
    }
  }

  private applyLoadedBoard(board: BoardDocument): void {
    const shown = this.baseBoard;
    // Another board gets a fresh canvas, which attaches itself.
    if (shown?.boardId === board.boardId) this.push(shown, board);
    else this.canvas = null;
    this.markSaved(board);
    this.warnOfDamage();
  }

  private warnOfDamage(): void {
    if (!this.baseBoard || !this.canvas?.leavesOut(this.baseBoard)) return;
    this.setMessage(i18n.t('halden.board.damagedElements'));
  }

  private markSaved(baseBoard: BoardDocument): void {
    this.tellUnsaved(false);
    this.unsaved = null;
    this.lastSaveFailed = false;
    this.copyPath = undefined;
    this.pendingExternalBoard = null;
    this.view.setState({ baseBoard, status: 'saved', message: null, inConflict: false });
  }

  private push(shown: BoardDocument, newer: BoardDocument): void {
    if (!this.canvas) return;
    this.applyingScene = true;
    try {
      this.canvas.replaceScene(sceneUpdate(shown, newer));
    } finally {
      this.applyingScene = false;
    }
    this.rememberContent(this.canvas);
  }

  private rememberContent(canvas: BoardCanvasHandle): void {
    const { elements, files } = canvas.content();
    this.lastFingerprint = boardFingerprint(elements, files);
    this.elements = elements;
  }
}

function codeOf(error: unknown): unknown {
  return error instanceof BoardRequestError ? fieldsOf(error.payload).code : undefined;
}

/**
 * The revision alone does not tell: another git branch may have an older one, or another drawing with the same number.
 * A replacement in all files of a project changes the elements without a commit.
 */
function isSameState(board: BoardDocument, known: BoardDocument): boolean {
  const stateOf = ({ boardId, revision, commit, canvas }: BoardDocument) =>
    JSON.stringify([boardId, revision, commit.id, canvas.document.elements]);
  return stateOf(board) === stateOf(known);
}
