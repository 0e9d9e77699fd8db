/*
 * Turns a unified diff into file changes in three passes: ask permission for every file, work out
 * every new text, then write. The passes share nothing but the list of permitted places, and their
 * order matters, since any refusal or misfit hunk throws while the files are still untouched.
 */
import { lstatSync } from 'node:fs';
import * as z from 'zod';
import { permitDeletion, permitEdit, requireUnmoved } from '../../permissions/permits.ts';
import type { Place } from '../../permissions/places.ts';
import { defineTool } from '../tool.ts';
import { applyChange, type Change, textBeforeChange, withLineEndsOf } from './file-changes.ts';
import { applyHunks, type FilePatch, parseUnifiedDiff } from './unified-diff.ts';

export const patchTool = defineTool({
  name: 'apply_patch',
  permission: 'edit',
  description:
    'Changes, creates or deletes several files at once by a unified diff. For each file: "--- a/path", "+++ b/path" ' +
    '(/dev/null for the side that does not exist), then hunks that begin with "@@" and whose lines begin with " ", "-" or "+". ' +
    'Hunks are found by their context, so give three lines of it. If one does not fit, nothing is changed. ' +
    'For a single change, edit is simpler.',
  input: z.object({ patch: z.string().describe('The unified diff') }),
  async run({ patch }, scope, call) {
    const permitted: { file: FilePatch; place: Place }[] = [];
    for (const file of parseUnifiedDiff(patch)) {
      // A deletion has no "to" path, so its "from" path is used. If both sides are /dev/null there
      // is no path at all, which is refused below too.
      const path = file.to ?? file.from;
      if (!path || (file.from ?? path) !== path)
        throw new Error('A patch cannot rename a file; both paths must be the same');
      const place = await (file.to ? permitEdit(scope, 'edit', path) : permitDeletion(scope, path));
      permitted.push({ file, place });
    }
    // Real paths are compared, so two names for one file count as the same. Each change is
    // computed from the text on disk, so a second one would overwrite the first.
    if (new Set(permitted.map(({ place }) => place.real)).size < permitted.length) {
      throw new Error('A file occurs twice in the patch; put its hunks under one header');
    }
    // The user may have thought about a later file for minutes.
    const changes = permitted.map(({ file, place }) => changeOf(file, requireUnmoved(place)));
    for (const change of changes) applyChange(scope, call, change);
    const lines = changes.map(
      ({ place, before, after }) =>
        `${after === null ? 'Deleted' : before === null ? 'Created' : 'Edited'} ${place.path}`,
    );
    return { output: lines.join('\n') };
  },
});

function changeOf(file: FilePatch, place: Place): Change {
  const before = textBeforeChange(place);
  if (before === null && file.from) throw new Error(`The file does not exist: ${place.path}`);
  // An empty file gives "" and not null, so it counts as existing and cannot be created again.
  if (before !== null && !file.from) throw new Error(`The file exists already: ${place.path}`);
  const text = before ?? '';
  // Converting a lone line feed shows which line end this text uses. Hunks are compared with plain
  // line feeds, so returns are taken out first and put back into the result.
  const hasReturns = withLineEndsOf(text, '\n') !== '\n';
  const after = withLineEndsOf(text, applyHunks(hasReturns ? text.replaceAll('\r\n', '\n') : text, file));
  if (file.to) return { place, before, after };
  if (lstatSync(place.path).isSymbolicLink())
    throw new Error(`${place.path} is a link; a patch would delete its target`);
  // A deletion must account for the whole text: if the hunks remove two of three lines, one is
  // left over and the file stays.
  if (after !== '') throw new Error(`${place.path} has lines that the patch does not remove, so it is not deleted`);
  return { place, before, after: null };
}
