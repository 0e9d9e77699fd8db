import { releaseChipPreviews } from './chips.ts';
import { EditorField } from './editor-field.ts';

/**
 * The drafts of the sessions that are not shown, by session id. The text for a new task has the id null. All workspaces
 * share it, because it also stays in its field when the user selects another workspace.
 */
export class KeptDrafts {
  private readonly fields = new Map<string | null, EditorField>();

  /** Call when the field is removed from the page. */
  keep(sessionId: string | null, field: EditorField): void {
    field.forgetHistory();
    // An element of its own: the field's own one would keep its whole composer in memory.
    const kept = new EditorField(document.createElement('div'), () => {});
    field.moveTo(kept);
    this.fields.set(sessionId, kept);
  }

  /** Puts the draft of the session into its new field. */
  restore(sessionId: string | null, field: EditorField): void {
    this.fields.get(sessionId)?.moveTo(field);
    this.fields.delete(sessionId);
  }

  release(): void {
    for (const { root } of this.fields.values()) releaseChipPreviews(root);
    this.fields.clear();
  }
}
