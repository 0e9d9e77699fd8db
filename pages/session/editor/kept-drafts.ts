import { releaseChipPreviews } from './chips.ts';
import type { EditorField } from './editor-field.ts';

/** The drafts of the sessions that are not shown, by the keys of their selections. */
export class KeptDrafts {
  private readonly fields = new Map<string, EditorField>();

  /** Call when the field is removed from the page. */
  keep(key: string, field: EditorField): void {
    field.forgetHistory();
    this.fields.set(key, field);
  }

  /** Puts the draft of the session into its new field. */
  restore(key: string, field: EditorField): void {
    this.fields.get(key)?.moveTo(field);
    this.fields.delete(key);
  }

  release(): void {
    for (const { root } of this.fields.values()) releaseChipPreviews(root);
    this.fields.clear();
  }
}
