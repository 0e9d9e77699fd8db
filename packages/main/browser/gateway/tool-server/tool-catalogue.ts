/*
 * Builds the tool list that is offered to the model, each entry with a name, a description and a
 * JSON Schema for its arguments. Small helpers make the property schemas, tool joins them into an
 * object schema, and readingTool adds a hint to the result. It is plain data, made once when the
 * module loads, and several entries share objects such as pageHandle and ref, so changing one in
 * place would change them all. Nothing here checks a call: limits named in the texts, such as 10
 * files or a default scroll of 600, have to be kept in step with page-tools.ts.
 */
import { KEY_NAMES } from '../../driving/page-keys.ts';

/**
 * Returns a plain object, so an entry can spread it and add more keywords, as open does to limit
 * presentation to two values with enum.
 */
const text = (description: string) => ({ type: 'string', description });
/**
 * Ranges stand only in the description, not as minimum or maximum. A timeoutMs of 60000 therefore
 * fits the schema, and limitedNumber in page-tools.ts lowers it to 30000.
 */
const number = (description: string) => ({ type: 'number', description });
const flag = (description: string) => ({ type: 'boolean', description });

/**
 * The model finds this value in the first line of a result, where resultOf writes it as JSON, and
 * hands it back with each later call.
 */
const pageHandle = text('The handle that open gave, such as "pg_1a2b…".');
/**
 * navigate and reload in page-tools.ts invalidate the references before they load, so one from
 * before either call no longer serves.
 */
const ref = text('A reference from the latest snapshot of this page, such as "e_3_12".');
/**
 * Only tells the model what to send. The navigate operation checks the address itself, with
 * checkAgentUrl and checkFileUrl, so a change to the accepted kinds concerns both places.
 */
const url = text('An "http://" or "https://" address, the "file://" address of a workspace file, or "about:blank".');
/**
 * Shared by console and network, where only a literal true empties the record. browser_type in
 * page-tools.ts reads an argument of the same name with the opposite default, but the type tool
 * below does not offer it.
 */
const clear = flag('Empty the record after reading it.');

/**
 * The object in which an argument is passed decides whether it is required. For scroll, {
 * pageHandle } and { deltaY, deltaX } give three properties, with required holding only
 * "pageHandle".
 */
function tool(name: string, description: string, required: object, optional: object = {}) {
  // The optional properties are spread last, so a name given in both objects would take its
  // optional schema and still be listed as required.
  const inputSchema = { type: 'object', properties: { ...required, ...optional }, required: Object.keys(required) };
  return { name, description, inputSchema };
}

/** For a tool that only reads or shows something. The agent may use it wherever it may read files. */
function readingTool(...description: Parameters<typeof tool>) {
  // The parameters are taken from tool, so both signatures stay in step. The annotation is a hint
  // for the client and restrains nothing by itself.
  return { ...tool(...description), annotations: { readOnlyHint: true } };
}

/** What the model is offered. The gateway's name of each tool is "browser_" and this name. */
export const TOOLS = [
  tool(
    'open',
    "Opens an address in a new tab of the app's built-in browser, which the user can watch and take over. It gives " +
      'the pageHandle for all other browser tools. Take a snapshot next: it also shows when the page could not be ' +
      'loaded. Use one tab with navigate rather than many (there are at most 8), and end with release or close. A ' +
      'handle ends with your turn, or when the user closes the tab; then open the page again.',
    {
      url,
      presentation: {
        ...text(
          '"panel" for a page that the user should see or go on with, such as a result or a sign-in, "automation" for ' +
            'work of your own, which the user cannot open afterwards.',
        ),
        enum: ['automation', 'panel'],
      },
    },
  ),
  readingTool(
    'snapshot',
    'Reads the page, not only its visible part, as an outline of roles, texts, values and states. A long page comes ' +
      'in parts: the last line says how to read on. Controls and clickable texts carry a reference, [ref=e_3_12], for ' +
      'click, hover, type and upload; a LabelText with a reference stands for a field that is hidden behind it, and a ' +
      'generic one for a control without a text, such as an icon or a switch. References ' +
      'last until the next snapshot or navigation, so a form can be filled from one snapshot. Take a new one to see ' +
      'what an action did. The content of frames is not included: see it in a screenshot, or navigate to its address. ' +
      'An Iframe with a reference is an editor that takes text.',
    { pageHandle },
    { fromLine: number('To read on in a long page: the line that the previous snapshot named at its end.') },
  ),
  tool(
    'click',
    'Scrolls an element into view and clicks it with the mouse. To choose in a drop-down list, click the option; ' +
      'where a list shows no option to click, use the arrow keys and Enter. ' +
      'It does not wait for what the click starts: follow it with wait_for or a snapshot. A link for a new window ' +
      'opens in the same tab, alerts are accepted, confirm and prompt boxes are declined and named in the answer, and ' +
      'downloads are refused.',
    { pageHandle, ref },
  ),
  tool(
    'type',
    'Replaces the text of a field or an editor; no click is needed first. A date or time field takes a value such as ' +
      '2026-03-07, 14:30 or 2026-03-07T14:30. Leave passwords, verification codes and payment details to the user.',
    { pageHandle, ref, text: text('At most 10000 characters. An empty text empties the field.') },
    { submit: flag('Press Enter afterwards.') },
  ),
  tool('press_key', 'Presses one key in the focused element. For letters use type.', {
    pageHandle,
    key: { type: 'string', enum: KEY_NAMES },
  }),
  tool('hover', 'Scrolls an element into view and moves the mouse over it, to show a menu or a tooltip.', {
    pageHandle,
    ref,
  }),
  tool(
    'scroll',
    'Turns the mouse wheel over what scrolls most, to load more of an endless list or before a screenshot. ' +
      'Snapshots and clicks need no scrolling. To scroll another part of the page, hover an element in it first.',
    { pageHandle },
    {
      deltaY: number('Pixels down, negative for up; at most 5000. Default 600.'),
      deltaX: number('Pixels to the right.'),
    },
  ),
  readingTool(
    'wait_for',
    'Waits until the page shows a text, or its address contains one, or both. Waiting for a text answers with a ' +
      'new snapshot, whose references replace the earlier ones, and with the line in which the text stands: on a long ' +
      'page, call snapshot with it as fromLine.',
    { pageHandle },
    {
      text: text('A short text within one element. Letter case matters.'),
      urlContains: text('A part of the address.'),
      timeoutMs: number('Default 10000, at most 30000.'),
    },
  ),
  tool('navigate', 'Loads another address in the tab and waits for it. Take a new snapshot afterwards.', {
    pageHandle,
    url,
  }),
  tool(
    'reload',
    'Loads the page again and waits for it, for example after you changed its file.',
    { pageHandle },
    { ignoreCache: flag('Also fetch scripts, styles and images anew.') },
  ),
  readingTool(
    'screenshot',
    'Takes a picture of the visible part of the page. Use it when the look matters; to read or act, take a snapshot.',
    { pageHandle },
    { format: { type: 'string', enum: ['png', 'jpeg'] }, quality: number('For "jpeg": 1 to 100, default 80.') },
  ),
  tool(
    'upload',
    'Gives workspace files to the page, through a file field or through the button, area or label that the user would ' +
      'click to choose files. Do not click it yourself.',
    {
      pageHandle,
      ref,
      files: { type: 'array', items: { type: 'string' }, description: '1 to 10 paths of files in the workspace.' },
    },
  ),
  readingTool(
    'console',
    "Gives the page's last 200 console messages, uncaught errors included. Check it on a page that you built.",
    { pageHandle },
    { clear },
  ),
  readingTool(
    'network',
    'Gives the last 300 requests, responses and failures, without bodies. Recording begins with your first ' +
      'snapshot or call of this tool: reload after that to see the requests of the load.',
    { pageHandle },
    { clear },
  ),
  readingTool(
    'release',
    'Ends your work in a tab. One that was opened with "panel" stays open for the user. The handle ends.',
    { pageHandle },
  ),
  tool('close', 'Closes a tab that the user does not need. The handle ends.', { pageHandle }),
];
