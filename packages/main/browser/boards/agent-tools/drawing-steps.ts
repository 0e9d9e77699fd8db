/*
 * Describes one step of a drawing as a union of strict objects, told apart by their type. The
 * shared pieces at the top are put together by one helper, and the exported types are derived from
 * the union, so a changed field reaches the code that handles the step through the compiler.
 * Parsing checks the form alone: whether an id exists or is taken can show only when the step
 * meets a board.
 */
import * as z from 'zod';

// The parameters of the tool "draw". Their descriptions are the model's only documentation.

const id = z.string().trim().min(1);
/**
 * Trimming comes before the length check, so an id of blanks is refused, while a missing one is
 * accepted.
 */
const newId = id.optional().describe('A short id of your choice, such as "login", by which later steps refer to it.');
/**
 * Zero is refused as well as a negative number. A missing size stays undefined here, and no
 * default is filled in.
 */
const size = z.number().positive().optional();
/**
 * Any string passes: colours are not checked at this point.
 */
const colour = z.string().optional();
/**
 * Not a schema but loose fields to spread into a step, where both are then required.
 */
const position = { x: z.number().describe('Left edge.'), y: z.number().describe('Top edge.') };
const strokeStyle = z.enum(['solid', 'dashed', 'dotted']).optional();

/**
 * The type parameter keeps the literal, such as "add_text", from widening to string, and the union
 * needs it to choose a member. A strict object refuses unknown keys, so a misspelt field is
 * reported instead of being dropped.
 */
const step = <Type extends string, Fields extends z.ZodRawShape>(type: Type, description: string, fields: Fields) =>
  z.strictObject({ type: z.literal(type), ...fields }).describe(description);

/**
 * The type selects a single member, so errors speak of that step's fields alone. Rules between
 * fields are not expressed here: an add_webpage with both url and path, or with neither, passes
 * the schema.
 */
export const drawingStep = z.discriminatedUnion('type', [
  step('add_shape', 'A box with a centred label. It is 180 by 80 unless given, and grows to hold its label.', {
    id: newId,
    shape: z.enum(['rectangle', 'ellipse', 'diamond']),
    ...position,
    width: size,
    height: size,
    label: z.string().optional().describe('Not wrapped: break lines with \\n.'),
    strokeColor: colour,
    backgroundColor: colour,
  }),
  step('add_text', 'Free text, for headings and notes. It is not wrapped: break lines with \\n.', {
    id: newId,
    text: z.string().min(1),
    ...position,
    role: z.enum(['heading', 'body']).optional().describe('A heading has the font size 28, other text 16.'),
    fontSize: size,
    color: colour,
  }),
  step('add_arrow', 'An arrow from the edge of one element to the edge of another. It follows when they are moved.', {
    id: newId,
    from: id.describe('The id of an element, which may come from an earlier step of this call.'),
    to: id,
    via: z
      .array(z.strictObject({ x: z.number(), y: z.number() }))
      .optional()
      .describe('Corners on the way, to lead the arrow around other elements. Without them it is straight.'),
    label: z.string().optional().describe('A word or two on the middle of the arrow.'),
    heads: z.enum(['end', 'both', 'none']).optional().describe('Default: end.'),
    strokeColor: colour,
    strokeStyle,
  }),
  step('update_element', 'Changes an element. Its label, its arrows and what lies inside a page follow.', {
    id,
    patch: z.strictObject({
      x: z.number().optional(),
      y: z.number().optional(),
      width: size,
      height: size,
      text: z.string().min(1).optional().describe('The text of a text element, or the label of a shape or an arrow.'),
      fontSize: size,
      strokeColor: colour,
      backgroundColor: colour,
      strokeWidth: size,
      strokeStyle,
      opacity: z.number().min(0).max(100).optional(),
      link: z.string().nullable().optional().describe('A web address or a workspace file that the user can open.'),
    }),
  }),
  step('delete_element', 'Deletes an element together with its label and its arrows.', { id }),
  step('add_page', 'A named frame for one screen of a mock-up. Its element id is "frame_" and the page id.', {
    pageId: id,
    name: z.string(),
    ...position,
    device: z.enum(['mobile', 'desktop']).optional().describe('Mobile is 390 by 844, desktop 960 by 720.'),
    width: size,
    height: size,
  }),
  step('connect', 'Records that one page leads to another. It draws nothing: add an arrow between the frames too.', {
    fromPageId: id,
    toPageId: id,
    trigger: z.string().optional().describe('Default: click.'),
    label: z.string().optional(),
  }),
  step('attach_prototype', 'Records which HTML file implements a page.', {
    pageId: id,
    path: z.string().describe('Relative to the workspace.'),
    title: z.string().optional(),
  }),
  step('detach_prototype', 'Removes that record.', { pageId: id }),
  step('add_webpage', 'A card, 360 by 180 unless given, that opens a web page or an HTML file. Give url or path.', {
    id: newId,
    url: z.string().optional(),
    path: z.string().optional().describe('An HTML file, relative to the workspace.'),
    title: z.string().optional(),
    ...position,
    width: size,
    height: size,
  }),
  step('set_title', "Changes the board's title. The file keeps its name.", { title: z.string() }),
]);

/**
 * What parsing gives, so the ids in it are already trimmed.
 */
export type DrawingStep = z.output<typeof drawingStep>;
/**
 * StepOf<'connect'> is the one member with that type, for code that handles a single kind of step.
 */
export type StepOf<Type extends DrawingStep['type']> = Extract<DrawingStep, { type: Type }>;
