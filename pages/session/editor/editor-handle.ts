import { i18n } from '../../shell/base/translation.ts';
import type { EditorPart } from '../model/prompt/editor-parts.ts';
import { AttachmentChips, createMentionChip, type FileBlock } from './chips.ts';
import type { EditorField, Point } from './editor-field.ts';
import { CARET_STOP, NO_BREAK_SPACE, readParts, replaceNoBreakSpaces } from './field-content.ts';
import { blockOfFile, blockOfPath, deleteTemporaryFile, MAX_COPY_MEGABYTES } from './file-blocks.ts';

/** Between two looks at whether the user is still composing a text. */
const COMPOSITION_CHECK_MS = 50;

/** Chips go to a place that was kept for them or to the text position under a point; without one, to the end of the field. */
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
  /**
   * Puts the caret where files will be inserted, and keeps that place while they are read and the user writes on. Call
   * `forgetPlace` in the end.
   */
  keepPlace(point?: Point | 'caret'): Range;
  forgetPlace(place: Range): void;
  insertFilePaths(paths: readonly string[], point?: Point | Range): Promise<void>;
  insertDirectoryPaths(paths: readonly string[], point?: Point | Range): Promise<void>;
  /** Resolves to the number of files that became chips. `onTooLarge` gets the message for a file that is too large. */
  insertFileBlocks(
    files: readonly File[],
    point?: Point | Range,
    onTooLarge?: (message: string) => void,
  ): Promise<number>;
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
  // The user may have left the session and come back while files are located and read, so each step asks for the field.
  function keepPlace(point?: Point | 'caret'): Range {
    const { current } = field;
    return current.keepPlace(point === 'caret' ? current.selection.end : current.spanAt(point).end);
  }

  async function insertBlocks(
    point: Point | Range | undefined,
    read: () => readonly FileBlock[] | Promise<readonly FileBlock[]>,
  ): Promise<number> {
    const place = point instanceof Range ? point : keepPlace(point);
    const blocks = await read();
    if (blocks.length > 0) {
      while (field.current.isComposing) await new Promise((resolve) => setTimeout(resolve, COMPOSITION_CHECK_MS));
      field.current.insertAt(place, ...blocks.flatMap((block) => [AttachmentChips(block), NO_BREAK_SPACE]));
    }
    if (place !== point) field.current.forgetPlace(place);
    return blocks.length;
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
    keepPlace,
    forgetPlace: (place) => field.current.forgetPlace(place),
    async insertFilePaths(paths, point) {
      await insertBlocks(point, () => paths.map((path) => blockOfPath(path, 'file')));
    },
    async insertDirectoryPaths(paths, point) {
      await insertBlocks(point, () => paths.map((path) => blockOfPath(path, 'directory')));
    },
    insertFileBlocks: (files, point, onTooLarge) =>
      insertBlocks(point, async () => {
        const results = await Promise.all(files.map((file) => blockOfFile(file, workspaceRoot)));
        const tooLarge = files[results.indexOf('too-large')];
        if (tooLarge) onTooLarge?.(i18n.t('editor.fileTooLarge', { name: tooLarge.name, limit: MAX_COPY_MEGABYTES }));
        return results.filter((result) => typeof result !== 'string');
      }),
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
