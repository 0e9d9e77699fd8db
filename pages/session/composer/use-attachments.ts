/*
 * Turns picked, pasted and dropped files and folders into blocks of the editor, and shows a
 * message for what could not be added. Files go through `runJob`, which counts the running jobs
 * for `attaching` and makes one error out of each failed job. Dropped and pasted entries also pass
 * `locate`, which settles whether an entry goes in as a folder path or as a file. Both reserve
 * their place in the editor before the asynchronous work begins and give it back once the job has
 * ended.
 */
import { type DragEvent, useRef, useState } from 'react';
import { i18n } from '../../shell/base/translation.ts';
import { fileOpsClient } from '../../shell/host/file-ops-client.ts';
import { SILENT } from '../../shell/host/page-bridge.ts';
import type { Point } from '../editor/editor-field.ts';
import type { MentionEditorHandle } from '../editor/editor-handle.ts';
import { localPathOf } from '../editor/file-blocks.ts';

interface DroppedEntry {
  file: File;
  isFolder: boolean;
}

/** Inserts chosen, pasted and dropped files and folders into the editor, and reports those that fail. */
export function useAttachments(editor: MentionEditorHandle, disabled: boolean, showError: (text: string) => void) {
  // A count and not a flag, because jobs may overlap: `attaching` stays true until the last one
  // has ended.
  const [jobs, setJobs] = useState(0);
  const [dropTarget, setDropTarget] = useState(false);
  // Every child of the box reports its own enter and leave.
  const dragDepth = useRef(0);

  /** A job resolves to the message about what it could not add. That a file is too large is the more useful one. */
  async function runJob(job: (onTooLarge: (message: string) => void) => Promise<string | null>) {
    setJobs((count) => count + 1);
    let tooLarge: string | undefined;
    // A rejected job becomes the general upload message, so the count goes down again in that case
    // too.
    const failure = await job((message) => {
      tooLarge = message;
    }).catch(() => i18n.t('composer.uploadFailed'));
    setJobs((count) => count - 1);
    // The message about size only replaces the text of a job that reports a failure. On its own it
    // shows nothing.
    if (failure) showError(tooLarge ?? failure);
  }

  function addFiles(files: readonly File[]) {
    void runJob(async (onTooLarge) => {
      const added = await editor.insertFileBlocks(files, undefined, onTooLarge);
      return added === files.length ? null : i18n.t('composer.uploadFailed');
    });
  }

  function addDropped(entries: readonly DroppedEntry[], dropPoint: Point) {
    // Reserved before the first await, because the text may change while the paths are looked up.
    const first = editor.keepPlace(dropPoint);
    // The others go to the end, and so does the caret.
    const end = entries.length > 1 ? editor.keepPlace() : first;
    void runJob(async (onTooLarge) => {
      const failed: string[] = [];
      let place = first;
      for (const { file, folder, isFolder } of await Promise.all(entries.map(locate))) {
        if (folder) await editor.insertDirectoryPaths([folder], place);
        // The place moves on only after a success. If the first of three entries fails, the second
        // still goes to the drop point and the third to the end. A folder whose path is unknown
        // counts as failed, as it cannot go in as a file.
        if (folder || (!isFolder && (await editor.insertFileBlocks([file], place, onTooLarge)))) place = end;
        else failed.push(file.name);
      }
      return failed.length > 0 ? i18n.t('composer.referencesFailed', { names: failed.join('、') }) : null;
    }).then(() => [first, end].forEach(editor.forgetPlace));
  }

  async function chooseFolder() {
    const answer = await fileOpsClient.selectDirectory({ title: i18n.t('composer.attachFolder') }).catch(() => null);
    // A rejected call gives null and counts as a failure as well. Code 0 without data ends with
    // neither an insertion nor an error.
    if (answer?.code !== 0) showError(i18n.t('composer.uploadFailed'));
    else if (answer.data) await editor.insertDirectoryPaths([answer.data]);
  }

  /** Dragged text is left to the editor. */
  const forFiles = (handle: (event: DragEvent) => void) => (event: DragEvent) => {
    if (!event.dataTransfer.types.includes('Files')) return;
    event.preventDefault();
    handle(event);
  };
  function setDragDepth(depth: number) {
    // Moving from the box onto a child reports the enter before the leave, so the depth goes 1, 2,
    // 1 and the highlight stays.
    dragDepth.current = Math.max(0, depth);
    setDropTarget(depth > 0 && !disabled);
  }

  const dropHandlers = {
    onDragEnter: forFiles(() => setDragDepth(dragDepth.current + 1)),
    onDragLeave: forFiles(() => setDragDepth(dragDepth.current - 1)),
    onDragOver: forFiles(({ dataTransfer }) => {
      dataTransfer.dropEffect = disabled ? 'none' : 'copy';
    }),
    onDrop: forFiles(({ dataTransfer, clientX, clientY }) => {
      // No leave event follows a drop, so the depth is reset by hand, also when the field is
      // disabled.
      setDragDepth(0);
      if (disabled) return;
      // The items can be read only while the event is being handled.
      const entries = [...dataTransfer.items].flatMap((item) => {
        const file = item.getAsFile();
        return file ? { file, isFolder: item.webkitGetAsEntry()?.isDirectory ?? false } : [];
      });
      addDropped(entries, { x: clientX, y: clientY });
    }),
  };

  function addPasted(files: readonly File[]) {
    const place = editor.keepPlace('caret');
    void runJob(async (onTooLarge) => {
      const named = files.map((file) => ({ file: withPastedName(file, new Date()), isFolder: false }));
      const entries = await Promise.all(named.map(locate));
      const folders = entries.flatMap(({ folder }) => folder ?? []);
      await editor.insertDirectoryPaths(folders, place);
      const rest = entries.flatMap(({ folder, file }) => (folder ? [] : file));
      const added = await editor.insertFileBlocks(rest, place, onTooLarge);
      return added === rest.length ? null : i18n.t('composer.uploadFailed');
    }).then(() => editor.forgetPlace(place));
  }

  return { attaching: jobs > 0, dropTarget, dropHandlers, addFiles, addPasted, chooseFolder, runJob };
}

/** Finds the path of a pasted or dropped folder. */
async function locate(entry: DroppedEntry): Promise<DroppedEntry & { folder?: string }> {
  const path = await localPathOf(entry.file);
  if (path === '') return entry;
  const details = await fileOpsClient.info(path, SILENT).catch(() => null);
  // Pasted entries arrive with `isFolder` false, so for them the host's answer alone decides. If
  // that lookup fails, they are treated as files.
  return entry.isFolder || details?.data?.isDirectory ? { ...entry, folder: path } : entry;
}

/** The clipboard calls every screenshot "image.png". */
function withPastedName(file: File, now: Date): File {
  if (file.name !== '' && file.name !== 'image.png') return file;
  // The slice to 19 characters drops the milliseconds and the zone: `T07:08:09.123Z` ends as
  // `_07-08-09`.
  const time = now.toISOString().replace(/[:.]/g, '-').replace('T', '_').slice(0, 19);
  // `image/svg+xml` gives `svgxml`, and a file without a type gets `png`.
  const extension = file.type.split('/')[1]?.replace(/[^a-z0-9]/gi, '') || 'png';
  return new File([file], `pasted-${time}.${extension}`, { type: file.type });
}
