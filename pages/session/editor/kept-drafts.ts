import type { SelectedModel } from '@velmor/shared/actions/work';
import { fieldsOf } from '@velmor/shared/is-record';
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
const TASK = 'new-task-workspace';
const REPLACED_TASK = 'replaced-new-task-workspace';

/** What the prompt of a new task will be sent with. Agent and model are given if the user has picked them. */
export interface TaskChoices {
  /** Empty until a workspace is selected. */
  workspaceId: string;
  /** The user has chosen the workspace below the field, not by selecting it. */
  isPicked?: boolean;
  /** It counts for workspaces of this preset. */
  agent?: { name: string; preset: string | null };
  model?: SelectedModel;
}

const NO_CHOICES: TaskChoices = { workspaceId: '' };

/**
 * The drafts of all sessions, by session id. The text for a new task has the id null. All workspaces share it, because
 * it also stays in its field when the user selects another workspace. Its prompt still goes to the one for which it was
 * written, with the agent and the model that were picked for it.
 *
 * Those of the sessions that are not shown are kept as they are. All are also stored, for a reload and for the next
 * sign-in of the same user.
 */
export class KeptDrafts {
  readonly task = createStore(() => (hasStoredDraft(null) && toTask(readUnsentText(TASK))) || NO_CHOICES);
  private selectedWorkspace = '';
  /** Only its text holds the new task in a workspace that is no longer the selected one. */
  private heldByText = false;
  private readonly fields = new Map<string | null, EditorField>();
  /** The session under whose id a field was stored last. A new task becomes a session while its field is shown. */
  private readonly storedFor = new WeakMap<EditorField, string | null>();
  /** The prepared prompts, such as one that is sent again, that were put into the fields. */
  private readonly prepared = new Map<string | null, string>();
  /** The field on the page, and the session to which it belongs now. */
  private shown: { sessionId: string | null; field: EditorField } | null = null;
  /** Drafts whose prompts are being sent while the user writes the next new task. `name` is that of the stored copy. */
  private readonly setAsides = new Map<EditorField, { name: string; task: TaskChoices }>();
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
    for (const [name, stored] of readUnsentTexts(SET_ASIDE)) {
      // Earlier versions have stored the content only.
      const { content, task } = Array.isArray(stored) ? { content: stored, task: null } : fieldsOf(stored);
      if (Array.isArray(content)) addReplaced(null, content, toTask(task));
      writeUnsentText(SET_ASIDE + name, null);
    }
  }

  /**
   * Call after every selection. An empty new task belongs to the selected workspace, and forgets its agent and model when
   * a session is selected.
   */
  noteSelection(workspaceId: string, sessionId: string | null): void {
    this.selectedWorkspace = workspaceId;
    const isEmpty = !this.hasNewTask();
    if (isEmpty && sessionId !== null) this.setTask({ workspaceId });
    else if (isEmpty || this.task.getState().workspaceId === '') this.chooseWorkspace(workspaceId);
    else this.heldByText = true;
  }

  /** Call when the user has chosen something for the new task. */
  choose(choices: Partial<TaskChoices>): void {
    this.setTask({ ...this.task.getState(), ...choices });
  }

  readonly chooseWorkspace = (workspaceId: string): void => {
    this.heldByText = false;
    this.choose({ workspaceId, isPicked: false });
  };

  /** Call when the user has chosen the workspace below the field. */
  readonly pickWorkspace = (workspaceId: string): void => {
    this.heldByText = false;
    this.choose({ workspaceId, isPicked: true });
  };

  /** Call when the field is on the page, and when the new task in it has become a session. */
  show(sessionId: string | null, field: EditorField): void {
    this.shown = { sessionId, field };
    field.workspaceId = this.task.getState().workspaceId;
    if (this.storedFor.get(field) === sessionId) return;
    // What is stored for a new task would count as the text of the next one.
    this.noteChange(sessionId, field);
    this.storeNow();
  }

  /** Call after every change of the field that is shown. */
  noteChange(sessionId: string | null, field: EditorField): void {
    // Writing over all of a text deletes it too, but never leaves the field empty. It can also be a correction, which must
    // not take the task away from the workspace that the user has picked for it.
    const isOverwritten = field.takeOverwriting() && !this.task.getState().isPicked;
    const isDeleted = isOverwritten || field.outline.trim() === '';
    if (sessionId === null && this.heldByText && isDeleted) {
      this.chooseWorkspace(this.selectedWorkspace);
    }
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
      addReplaced(sessionId, storableContent(field.root), this.task.getState());
    }
    if (sessionId === null) this.chooseWorkspace(this.selectedWorkspace);
    field.replaceAll(...prompt);
    this.prepared.set(sessionId, field.outline);
  }

  /** Call after an undo, which may have put the replaced draft, or a text for another workspace, into the field. */
  noteUndo(sessionId: string | null, field: EditorField): void {
    const { workspaceId } = field;
    const task = this.task.getState();
    if (sessionId === null && workspaceId !== task.workspaceId) this.returnTo({ ...task, workspaceId });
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
    const task = this.task.getState();
    writeUnsentText(name, { content: storableContent(field.root), task });
    const aside = new EditorField(document.createElement('div'), () => {});
    field.forgetHistory();
    field.moveTo(aside);
    this.fields.delete(null);
    this.store(null, field);
    this.setAsides.set(aside, { name, task });
    this.setTask({ workspaceId: this.selectedWorkspace });
    return aside;
  }

  /** Gives what is left of a draft that was set aside to the next new task whose field is empty. */
  takeBack(aside: EditorField): void {
    const sent = this.setAsides.get(aside);
    if (!sent) return;
    this.setAsides.delete(aside);
    if (aside.outline.trim() !== '') addReplaced(null, storableContent(aside.root), sent.task);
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
    return field ? field.outline.trim() !== '' : hasStoredDraft(null);
  }

  private setTask(task: TaskChoices): void {
    if (this.shown?.sessionId === null) this.shown.field.workspaceId = task.workspaceId;
    this.task.setState(task, true);
    writeUnsentText(TASK, task.workspaceId ? task : null);
  }

  /** The text for this task is in its field again. */
  private returnTo(task: TaskChoices): void {
    this.setTask(task);
    this.heldByText = true;
  }

  /** The replaced draft is in its field again. */
  private endReplacement(sessionId: string | null): void {
    writeUnsentText(replacedNameOf(sessionId), null);
    if (sessionId !== null) return;
    const task = toTask(readUnsentText(REPLACED_TASK));
    if (task) this.returnTo(task);
    writeUnsentText(REPLACED_TASK, null);
  }

  private store(sessionId: string | null, field: EditorField): void {
    const before = this.storedFor.get(field);
    if (before !== undefined && before !== sessionId) writeUnsentText(nameOf(before), null);
    this.storedFor.set(field, sessionId);
    writeUnsentText(nameOf(sessionId), field.outline.trim() === '' ? null : storableContent(field.root));
  }
}

const nameOf = (sessionId: string | null) => `draft.${sessionId ?? 'new'}`;
export const hasStoredDraft = (sessionId: string | null) => Array.isArray(readUnsentText(nameOf(sessionId)));
const replacedNameOf = (sessionId: string | null) => `replaced-draft.${sessionId ?? 'new'}`;

function addReplaced(sessionId: string | null, content: unknown[], task?: TaskChoices | null): void {
  const earlier = readReplaced(sessionId);
  if (sessionId === null && !earlier && task?.workspaceId) writeUnsentText(REPLACED_TASK, task);
  writeUnsentText(replacedNameOf(sessionId), earlier ? [...earlier, '\n', ...content] : content);
}

function readReplaced(sessionId: string | null): unknown[] | null {
  const content = readUnsentText(replacedNameOf(sessionId));
  return Array.isArray(content) ? content : null;
}

function toTask(stored: unknown): TaskChoices | null {
  // Earlier versions have stored the id only.
  if (typeof stored === 'string') return { workspaceId: stored };
  const task = fieldsOf(stored);
  return typeof task.workspaceId === 'string' ? (task as unknown as TaskChoices) : null;
}
