import { i18n } from '../../shell/base/translation.ts';
import type { EditorPart } from '../model/prompt/editor-parts.ts';
import { AttachmentChips, createMentionChip, type FileBlock } from './chips.ts';
import type { EditorField, Point } from './editor-field.ts';
import { CARET_STOP, NO_BREAK_SPACE, readParts, replaceNoBreakSpaces } from './field-content.ts';
import { blockOfFile, blockOfPath, deleteTemporaryFile, MAX_COPY_MEGABYTES } from './file-blocks.ts';

/** Chips go to a place that was kept for them or to the text position under a point; without one, to the end of the field. */
export interface MentionEditorHandle {
  focus(): void;
  /** Empties the field and deletes the temporary files of its chips. @public */
  clear(): void;
  /** Empties the field. Temporary files stay, since the sent prompt refers to them. @public */
  clearDom(): void;
  getParts(): EditorPart[];
  /** With the labels of chips. @public */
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
  /** @public */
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
  /** @public */
  insertAgent(name: string): void;
  insertSlash(name: string, label?: string): void;
  /** @public */
  clearSlashes(): void;
}

export function createEditorHandle(field: EditorField, workspaceRoot: string | undefined): MentionEditorHandle {
  const keepPlace = (point?: Point | 'caret') =>
    field.keepPlace(point === 'caret' ? field.selection.end : field.spanAt(point).end);

  async function insertBlocks(
    point: Point | Range | undefined,
    read: () => readonly FileBlock[] | Promise<readonly FileBlock[]>,
  ): Promise<number> {
    const place = point instanceof Range ? point : keepPlace(point);
    const blocks = await read();
    if (blocks.length > 0) {
      await field.wordEnd();
      field.insertAt(place, ...blocks.flatMap((block) => [AttachmentChips(block), NO_BREAK_SPACE]));
    }
    if (place !== point) field.forgetPlace(place);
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
    getParts: () => readParts(field.root),
    getText: () => replaceNoBreakSpaces(field.root.textContent).replaceAll(CARET_STOP, ''),
    insertText: (text) => field.replace(field.selection, text),
    addLines: (text) => field.addLines(text),
    keepPlace,
    forgetPlace: (place) => field.forgetPlace(place),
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
  field.forgetChip(chip);
  chip.replaceWith(AttachmentChips(block));
  if (mentionPreviewUrl) URL.revokeObjectURL(mentionPreviewUrl);
  deleteTemporaryFile(chip);
}
