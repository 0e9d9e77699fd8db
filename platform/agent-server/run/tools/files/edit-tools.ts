/*
 * Defines two tools that change text files, one by supplying the whole text, the other by swapping
 * an exact piece. Both show the path on the call, get a place from permitEdit, take the present
 * text, check it and hand the old and new text to applyChange. Waiting for permission comes first,
 * so the text compared is the one on the disk after the answer. The scope's seenFiles links
 * separate calls: a full replacement depends on what the session has read or written before.
 */
import * as z from 'zod';
import { permitEdit } from '../../permissions/permits.ts';
import { defineTool } from '../tool.ts';
import { applyChange, inFormatOf, textBeforeChange, withLineEndsOf } from './file-changes.ts';

const filePath = z.string().min(1).describe('Absolute, or relative to the working folder');

export const writeTool = defineTool({
  name: 'write',
  permission: 'write',
  description:
    'Creates a text file, with the folders above it, or replaces one completely. Read an existing file first. ' +
    'To change a part of a file, use edit instead.',
  input: z.object({ filePath, content: z.string().describe('The whole text of the file') }),
  async run({ filePath, content }, scope, call) {
    call.showPath(filePath);
    const place = await permitEdit(scope, 'write', filePath);
    const before = textBeforeChange(place);
    // A missing file (null) and an empty one both pass, since there is no text to lose.
    if (before && !scope.seenFiles.knows(scope.sessionID, place.real)) {
      throw new Error(
        `${place.path} exists, and you have not read all of its current text, which the user may have written or changed. ` +
          'Read it first, to its end, and keep what is still needed. Where lines are too long to be read, use edit or a script',
      );
    }
    // For a new file the pattern is '', which has neither mark nor line ends, so content is
    // written as given.
    applyChange(scope, call, { place, before, after: inFormatOf(before ?? '', content) });
    scope.seenFiles.note(scope.sessionID, place.real);
    return { output: `${before === null ? 'Created' : 'Replaced'} ${place.path}` };
  },
});

export const editTool = defineTool({
  name: 'edit',
  permission: 'edit',
  description:
    'Replaces a piece of text in a file. Read the file first. oldString must be exactly what stands there, with its ' +
    'indentation and without the line numbers that read shows, and must occur only once: add neighbouring lines until it does.',
  input: z.object({
    filePath,
    oldString: z.string().min(1).describe('The text to replace'),
    newString: z.string().describe('The text to put in its place'),
    replaceAll: z.boolean().optional().describe('Replace every occurrence'),
  }),
  async run({ filePath, oldString, newString, replaceAll }, scope, call) {
    call.showPath(filePath);
    // Checked before permitEdit, so that nobody is asked about a change that does nothing.
    if (oldString === newString) throw new Error('oldString and newString are the same');
    const place = await permitEdit(scope, 'edit', filePath);
    const before = textBeforeChange(place);
    if (before === null) throw new Error(`The file does not exist: ${place.path}`);

    // Splitting counts and locates at once: 'x x' split at 'x' gives three pieces, so two
    // occurrences.
    const pieces = before.split(withLineEndsOf(before, oldString));
    const count = pieces.length - 1;
    if (count === 0) throw new Error(`oldString was not found in ${place.path}. ${adviceFor(before, oldString)}`);
    if (count > 1 && !replaceAll) {
      throw new Error(`oldString occurs ${count} times in ${place.path}. Add neighbouring lines, or set replaceAll.`);
    }
    // Joining inserts newString literally, whereas String.replace would expand sequences such as
    // $& in it.
    applyChange(scope, call, { place, before, after: pieces.join(withLineEndsOf(before, newString)) });
    return { output: `Edited ${place.path}${count > 1 ? ` in ${count} places` : ''}` };
  },
});

/** A near miss is named and never mended: a guess about indentation changes what some programs do. */
function adviceFor(text: string, wanted: string): string {
  // Without white space, 'one\n  two' and 'one\r\n\ttwo' are both 'onetwo', which reveals a near
  // miss.
  const squeezed = (words: string) => words.replace(/\s+/g, '');
  return squeezed(text).includes(squeezed(wanted))
    ? 'The file has this text with other blanks, tabs or line breaks; copy it exactly.'
    : 'Read the file again, it may have changed.';
}
