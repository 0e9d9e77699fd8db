import { readUnsentText, writeUnsentText } from '../../shell/host/unsent-texts.ts';
import { releaseChipPreviews } from './chips.ts';
import { EditorField } from './editor-field.ts';
import { restoreContent, storableContent } from './field-content.ts';

/** Storing a long text takes longer than a key should, so it waits for a pause. */
const STORE_DELAY_MS = 300;

/**
 * The drafts of all sessions, by session id. The text for a new task has the id null. All workspaces share it, because
 * it also stays in its field when the user selects another workspace.
 *
 * Those of the sessions that are not shown are kept as they are. All are also stored, for a reload and for the next
 * sign-in of the same user.
 */
export class KeptDrafts {
  private readonly fields = new Map<string | null, EditorField>();
  /** The session under whose id a field was stored last. A new task becomes a session while its field is shown. */
  private readonly storedFor = new WeakMap<EditorField, string | null>();
  /** The session whose field had the focus when it was removed. */
  private focused: string | null | undefined;
  private unstored: { sessionId: string | null; field: EditorField; timer: ReturnType<typeof setTimeout> } | null =
    null;

  /** Call after every change of the field that is shown. */
  noteChange(sessionId: string | null, field: EditorField): void {
    clearTimeout(this.unstored?.timer);
    this.unstored = { sessionId, field, timer: setTimeout(this.storeNow, STORE_DELAY_MS) };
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
    if (kept) kept.moveTo(field);
    else restoreContent(field.root, readUnsentText(nameOf(sessionId)));
    // The field has only been replaced by another one, and the user may be typing.
    if (this.focused === sessionId) field.focus();
    this.focused = undefined;
  }

  release(): void {
    for (const { root } of this.fields.values()) releaseChipPreviews(root);
    this.fields.clear();
  }

  private store(sessionId: string | null, field: EditorField): void {
    const before = this.storedFor.get(field);
    if (before !== undefined && before !== sessionId) writeUnsentText(nameOf(before), null);
    this.storedFor.set(field, sessionId);
    writeUnsentText(nameOf(sessionId), field.outline.trim() === '' ? null : storableContent(field.root));
  }
}

const nameOf = (sessionId: string | null) => `draft.${sessionId ?? 'new'}`;
