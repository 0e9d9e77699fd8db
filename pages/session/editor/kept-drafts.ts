import { createStore } from 'zustand/vanilla';
import { readUnsentText, readUnsentTexts, writeUnsentText } from '../../shell/host/unsent-texts.ts';
import { releaseChipPreviews } from './chips.ts';
import { EditorField } from './editor-field.ts';
import { CHIP_CHARACTER, restoreContent, storableContent } from './field-content.ts';

/** Storing a long text takes longer than a key should, so it waits for a pause. */
const STORE_DELAY_MS = 300;
/** The most that a crash may take from somebody who types without such a pause. */
const MAX_UNSTORED_MS = 1000;
const SET_ASIDE = 'sent-draft.';
const TASK_WORKSPACE = 'new-task-workspace';
const REPLACED_TASK_WORKSPACE = 'replaced-new-task-workspace';

/**
 * The drafts of all sessions, by session id. The text for a new task has the id null. All workspaces share it, because
 * it also stays in its field when the user selects another workspace. Its prompt still goes to the one for which it was
 * written.
 *
 * Those of the sessions that are not shown are kept as they are. All are also stored, for a reload and for the next
 * sign-in of the same user.
 */
export class KeptDrafts {
  /** The id of the workspace in which the text for a new task will be sent. */
  readonly taskWorkspace = createStore(() => textOrNothing(readUnsentText(TASK_WORKSPACE)));
  private selectedWorkspace = '';
  private readonly fields = new Map<string | null, EditorField>();
  /** The session under whose id a field was stored last. A new task becomes a session while its field is shown. */
  private readonly storedFor = new WeakMap<EditorField, string | null>();
  /** The prepared prompts, such as one that is sent again, that were put into the fields. */
  private readonly prepared = new Map<string | null, string>();
  /** The field on the page, and the session to which it belongs now. */
  private shown: { sessionId: string | null; field: EditorField } | null = null;
  /** Drafts whose prompts are being sent while the user writes the next new task. `name` is that of the stored copy. */
  private readonly setAsides = new Map<EditorField, { name: string; workspaceId: string }>();
  /** The session whose field had the focus when it was removed. */
  private focused: string | null | undefined;
  private unstored: {
    sessionId: string | null;
    field: EditorField;
    /** When the first change was made that is not stored. */
    since: number;
    timer: ReturnType<typeof setTimeout>;
  } | null = null;

  constructor() {
    // The page was closed before it knew whether these were sent.
    for (const [name, content] of readUnsentTexts(SET_ASIDE)) {
      if (Array.isArray(content)) addReplaced(null, content);
      writeUnsentText(SET_ASIDE + name, null);
    }
  }

  /** Call after every selection. An empty new task belongs to the selected workspace. */
  noteSelection(workspaceId: string): void {
    this.selectedWorkspace = workspaceId;
    if (this.taskWorkspace.getState() === '' || !this.hasNewTask()) this.chooseWorkspace(workspaceId);
  }

  /** Call when the user has chosen a workspace for the new task. */
  readonly chooseWorkspace = (workspaceId: string): void => {
    this.taskWorkspace.setState(workspaceId, true);
    writeUnsentText(TASK_WORKSPACE, workspaceId || null);
  };

  /** Call when the field is on the page, and when the new task in it has become a session. */
  show(sessionId: string | null, field: EditorField): void {
    this.shown = { sessionId, field };
  }

  /** Call after every change of the field that is shown. */
  noteChange(sessionId: string | null, field: EditorField): void {
    clearTimeout(this.unstored?.timer);
    const now = Date.now();
    const since = this.unstored?.since ?? now;
    const delay = Math.min(STORE_DELAY_MS, since + MAX_UNSTORED_MS - now);
    this.unstored = { sessionId, field, since, timer: setTimeout(this.storeNow, delay) };
  }

  /** Call when the page is about to go. */
  readonly storeNow = (): void => {
    const { unstored } = this;
    clearTimeout(unstored?.timer);
    this.unstored = null;
    if (unstored) this.store(unstored.sessionId, unstored.field);
  };

  /** Call when the field is removed from the page. */
  keep(sessionId: string | null, field: EditorField): void {
    clearTimeout(this.unstored?.timer);
    this.unstored = null;
    this.shown = null;
    // Its content was set aside.
    if (field.current !== field) return;
    this.store(sessionId, field);
    this.focused = document.activeElement === field.root ? sessionId : undefined;
    field.forgetHistory();
    // An element of its own: the field's own one would keep its whole composer in memory.
    const kept: EditorField = new EditorField(document.createElement('div'), () => {
      if (this.fields.get(sessionId) === kept) this.store(sessionId, kept);
    });
    field.moveTo(kept);
    this.fields.set(sessionId, kept);
  }

  /** Puts the draft of the session into its new field. */
  restore(sessionId: string | null, field: EditorField): void {
    const kept = this.fields.get(sessionId);
    this.fields.delete(sessionId);
    this.storedFor.set(field, sessionId);
    this.shown = { sessionId, field };
    if (kept) kept.moveTo(field);
    else restoreContent(field.root, readUnsentText(nameOf(sessionId)));
    this.bringBack(sessionId, field);
    // The field has only been replaced by another one, and the user may be typing.
    if (this.focused === sessionId) field.focus();
    this.focused = undefined;
  }

  /**
   * Puts a prepared prompt into the field, and keeps the draft that was there until this prompt is sent. The prompt is
   * for the selected workspace.
   */
  replace(sessionId: string | null, field: EditorField, prompt: (string | Node)[]): void {
    const { outline } = field;
    if (outline.trim() !== '' && outline !== this.prepared.get(sessionId)) {
      addReplaced(sessionId, storableContent(field.root), this.taskWorkspace.getState());
    }
    if (sessionId === null) this.chooseWorkspace(this.selectedWorkspace);
    field.replaceAll(...prompt);
    this.prepared.set(sessionId, field.outline);
  }

  /** Call after an undo, which may have put the replaced draft into the field. */
  noteUndo(sessionId: string | null, field: EditorField): void {
    const replaced = readReplaced(sessionId)?.map((leaf) => (typeof leaf === 'string' ? leaf : CHIP_CHARACTER));
    if (replaced?.join('') === field.outline) this.endReplacement(sessionId);
  }

  /** Call when a sent prompt has left the field of a session. */
  bringBack(sessionId: string | null, field: EditorField): void {
    const replaced = field.outline.trim() === '' ? readReplaced(sessionId) : null;
    if (!replaced) return;
    field.fill(replaced);
    this.store(sessionId, field);
    this.endReplacement(sessionId);
  }

  /**
   * Takes the draft for a new task, whose prompt is being sent, out of the way of the next one. That one needs a new field.
   * Call `takeBack` with the result if the prompt is refused.
   */
  setAside(): EditorField | undefined {
    const field = this.shown?.sessionId === null ? this.shown.field : this.fields.get(null);
    if (!field) return undefined;
    const name = SET_ASIDE + Date.now();
    writeUnsentText(name, storableContent(field.root));
    const aside = new EditorField(document.createElement('div'), () => {});
    field.forgetHistory();
    field.moveTo(aside);
    this.fields.delete(null);
    this.store(null, field);
    this.setAsides.set(aside, { name, workspaceId: this.taskWorkspace.getState() });
    this.chooseWorkspace(this.selectedWorkspace);
    return aside;
  }

  /** Gives what is left of a draft that was set aside to the next new task whose field is empty. */
  takeBack(aside: EditorField): void {
    const sent = this.setAsides.get(aside);
    if (!sent) return;
    this.setAsides.delete(aside);
    if (aside.outline.trim() !== '') addReplaced(null, storableContent(aside.root), sent.workspaceId);
    writeUnsentText(sent.name, null);
    releaseChipPreviews(aside.root);
    if (this.shown?.sessionId === null) this.bringBack(null, this.shown.field);
  }

  release(): void {
    for (const { root } of [...this.fields.values(), ...this.setAsides.keys()]) releaseChipPreviews(root);
    this.fields.clear();
  }

  private hasNewTask(): boolean {
    const field = this.shown?.sessionId === null ? this.shown.field : this.fields.get(null);
    return field ? field.outline.trim() !== '' : Array.isArray(readUnsentText(nameOf(null)));
  }

  /** The replaced draft is in its field again. */
  private endReplacement(sessionId: string | null): void {
    writeUnsentText(replacedNameOf(sessionId), null);
    if (sessionId !== null) return;
    const workspaceId = textOrNothing(readUnsentText(REPLACED_TASK_WORKSPACE));
    if (workspaceId) this.chooseWorkspace(workspaceId);
    writeUnsentText(REPLACED_TASK_WORKSPACE, null);
  }

  private store(sessionId: string | null, field: EditorField): void {
    const before = this.storedFor.get(field);
    if (before !== undefined && before !== sessionId) writeUnsentText(nameOf(before), null);
    this.storedFor.set(field, sessionId);
    writeUnsentText(nameOf(sessionId), field.outline.trim() === '' ? null : storableContent(field.root));
  }
}

const nameOf = (sessionId: string | null) => `draft.${sessionId ?? 'new'}`;
const replacedNameOf = (sessionId: string | null) => `replaced-draft.${sessionId ?? 'new'}`;

function addReplaced(sessionId: string | null, content: unknown[], taskWorkspace?: string): void {
  const earlier = readReplaced(sessionId);
  if (sessionId === null && !earlier && taskWorkspace) writeUnsentText(REPLACED_TASK_WORKSPACE, taskWorkspace);
  writeUnsentText(replacedNameOf(sessionId), earlier ? [...earlier, '\n', ...content] : content);
}

function readReplaced(sessionId: string | null): unknown[] | null {
  const content = readUnsentText(replacedNameOf(sessionId));
  return Array.isArray(content) ? content : null;
}

const textOrNothing = (stored: unknown) => (typeof stored === 'string' ? stored : '');
