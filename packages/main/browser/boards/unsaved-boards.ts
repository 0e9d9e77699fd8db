/** Lets the open board editors store their last edits before the program ends. */
export class UnsavedBoards {
  private readonly editorIds = new Set<string>();
  private onAllSaved: () => void = () => {};

  constructor(private readonly askEditors: () => void) {}

  setUnsaved(editorId: string, unsaved: boolean): void {
    if (unsaved) this.editorIds.add(editorId);
    else this.editorIds.delete(editorId);
    if (this.editorIds.size === 0) this.onAllSaved();
  }

  /** Called when the page with the editors has closed. */
  forgetEditors(): void {
    this.editorIds.clear();
    this.onAllSaved();
  }

  /** Resolves when no editor has unsaved edits. Without any it resolves at once. */
  async saveAll(): Promise<void> {
    if (this.editorIds.size === 0) return;
    await new Promise<void>((resolve) => {
      this.onAllSaved = resolve;
      this.askEditors();
    });
  }
}
