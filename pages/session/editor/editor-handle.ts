import { i18n } from '../../shell/base/translation.ts';
import type { EditorPart } from '../model/prompt/editor-parts.ts';
import { AttachmentChips, createMentionChip, type FileBlock } from './chips.ts';
import type { EditorField, Point } from './editor-field.ts';
import { CARET_STOP, NO_BREAK_SPACE, readParts, replaceNoBreakSpaces } from './field-content.ts';
import { blockOfFile, blockOfPath, deleteTemporaryFile, MAX_COPY_MEGABYTES } from './file-blocks.ts';

/** Chips go to the text position under `point`; without one, to the end of the field. */
export interface MentionEditorHandle {
  focus(): void;
  /** Empties the field and deletes the temporary files of its chips. */
  clear(): void;
  /** Empties the field. Temporary files stay, since the sent prompt refers to them. */
  clearDom(): void;
  /**
   * Returns a function that removes the current content later, like `clearDom`, but keeps what is typed until then. The
   * caret goes to the end, because text that is typed inside the content would be removed or keep it in the field.
   */
  markForClearing(): () => void;
  getParts(): EditorPart[];
  getText(): string;
  /** At the caret, as if it had been typed. */
  insertText(text: string): void;
  /** Below the draft. The user may be writing, also elsewhere. */
  addLines(text: string): void;
  insertFilePaths(paths: readonly string[], point?: Point): void;
  insertDirectoryPaths(paths: readonly string[], point?: Point): void;
  /** Resolves to the number of files that became chips. `onTooLarge` gets the message for a file that is too large. */
  insertFileBlocks(files: readonly File[], point?: Point, onTooLarge?: (message: string) => void): Promise<number>;
  /** Copies pasted files that were stored for another workspace into this one. Null when there are none. */
  moveCopies(workspaceRoot: string | undefined): Promise<void> | null;
  insertAgent(name: string): void;
  insertSlash(name: string, label?: string): void;
  clearSlashes(): void;
}

export function createEditorHandle(
  field: EditorField,
  workspaceRoot: string | undefined,
  /** Called when a sent prompt has left the field that had it. */
  onSentRemoved?: (field: EditorField) => void,
): MentionEditorHandle {
  function insertBlocks(blocks: readonly FileBlock[], point?: Point): void {
    if (blocks.length === 0) return;
    // The user may have left the session and come back while the files were read.
    const { current } = field;
    current.replace(current.spanAt(point), ...blocks.flatMap((block) => [AttachmentChips(block), NO_BREAK_SPACE]));
  }

  function insertAsWord(chip: HTMLElement): void {
    const span = field.selection;
    const space = /\S/.test(field.outline.charAt(span.start - 1)) ? ' ' : '';
    field.replace(span, space, chip, ' ');
  }

  return {
    focus: () => field.focus(),
    clear() {
      field.root.querySelectorAll<HTMLElement>('[data-mention-temp]').forEach(deleteTemporaryFile);
      field.discard();
    },
    clearDom: () => field.discard(),
    markForClearing() {
      const { outline } = field;
      const marked = replaceNoBreakSpaces(outline).trimEnd();
      field.moveToEnd();
      return () => {
        // The user may have left the session and come back meanwhile.
        const { current } = field;
        const content = replaceNoBreakSpaces(current.outline);
        // If the content was rewritten meanwhile, it is a new draft.
        if (!content.startsWith(marked)) return;
        current.discard(content.length - content.slice(marked.length).trimStart().length);
        onSentRemoved?.(current);
      };
    },
    getParts: () => readParts(field.root),
    getText: () => replaceNoBreakSpaces(field.root.textContent).replaceAll(CARET_STOP, ''),
    insertText(text) {
      // The text may come when another session is shown.
      const { current } = field;
      current.replace(current.selection, text);
    },
    addLines: (text) => field.addLines(text),
    insertFilePaths(paths, point) {
      const blocks = paths.map((path) => blockOfPath(path, 'file'));
      insertBlocks(blocks, point);
    },
    insertDirectoryPaths(paths, point) {
      const blocks = paths.map((path) => blockOfPath(path, 'directory'));
      insertBlocks(blocks, point);
    },
    async insertFileBlocks(files, point, onTooLarge) {
      const results = await Promise.all(files.map((file) => blockOfFile(file, workspaceRoot)));
      const blocks = results.filter((result) => typeof result !== 'string');
      insertBlocks(blocks, point);
      const tooLarge = files[results.indexOf('too-large')];
      if (tooLarge) onTooLarge?.(i18n.t('editor.fileTooLarge', { name: tooLarge.name, limit: MAX_COPY_MEGABYTES }));
      return blocks.length;
    },
    moveCopies(root) {
      const chips = [...field.root.querySelectorAll<HTMLElement>('[data-mention-temp]')].filter(
        ({ dataset }) => root && !dataset.mentionFilePath?.startsWith(`${root}/`),
      );
      if (!root || chips.length === 0) return null;
      return Promise.all(chips.map((chip) => moveCopy(field, chip, root))).then(() => {});
    },
    insertAgent: (name) => insertAsWord(createMentionChip('agent', name, name)),
    insertSlash: (name, label) => insertAsWord(createMentionChip('slash', name, label || name)),
    clearSlashes: () => field.removeSlashes(),
  };
}

/** A copy that cannot be moved stays where it is. */
async function moveCopy(field: EditorField, chip: HTMLElement, workspaceRoot: string): Promise<void> {
  const { mentionUrl = '', mentionLabel = '', mentionMime, mentionPreviewUrl } = chip.dataset;
  const response = await fetch(mentionUrl).catch(() => null);
  if (!response?.ok) return;
  const copy = new File([await response.blob()], mentionLabel, { type: mentionMime });
  const block = await blockOfFile(copy, workspaceRoot);
  if (typeof block === 'string' || !chip.parentNode) return;
  field.current.forgetChip(chip);
  chip.replaceWith(AttachmentChips(block));
  if (mentionPreviewUrl) URL.revokeObjectURL(mentionPreviewUrl);
  deleteTemporaryFile(chip);
}
