/*
 * Runs the board server as a child process and talks to it through an MCP client, then checks both
 * the answers and the stored file. Each test connects anew and so has its own folder, with a board
 * at revision 1. Where a test needs something that the tools cannot draw, it changes the file
 * between two calls, which the next call then reads. The steps within a test build on one another,
 * so their order matters.
 */
import { readdirSync, readFileSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js';
import { CallToolResultSchema } from '@modelcontextprotocol/sdk/types.js';
import { expect, onTestFinished, test } from 'vitest';
import { readJson, testHost, writeFiles } from '../../../agent-config/testing/test-host.ts';
import { testFolder } from '../../../core/testing/test-folder.ts';
import { createBoardElement } from '../board-document.ts';
import { readBoardFile } from '../board-file.ts';

/**
 * Relative on purpose: the server resolves it against its working folder, and the tests join it to
 * the same folder.
 */
const path = 'plan.vboard';

/** Starts the server by the entry that the host writes for it, and has it create a board. */
async function connect() {
  const { home, injector } = testHost();
  const folder = writeFiles(join(home, 'work'), { 'logo.svg': '<svg/>' });
  injector.writeGlobalConfig({ configDir: home });
  // The config holds the program and its arguments in one array, while the transport wants them
  // apart.
  const { command: words, environment: env } = readJson(home, 'zarn.jsonc').mcp['velmor-board'];
  const [command, ...args] = words;
  const client = new Client({ name: 'test', version: '1' });
  // Registered before the connection is made, so the client is closed also when connecting fails.
  onTestFinished(() => client.close());
  await client.connect(new StdioClientTransport({ command, args, env, cwd: folder }));

  /** The parsed answer, or the text of a failure. */
  const call = async (name: string, input: object = {}) => {
    // The path comes first, so that an input with a path of its own replaces it.
    const answer = CallToolResultSchema.parse(await client.callTool({ name, arguments: { path, ...input } }));
    const text = answer.content[0]?.type === 'text' ? answer.content[0].text : '';
    // A failure is plain text, which JSON.parse would reject.
    return answer.isError ? text : JSON.parse(text);
  };
  // This makes revision 1, so the first drawing of a test gives revision 2.
  await call('create_board', { title: 'Plan' });
  // Reads the file, not the server's answer, because the outline leaves out labels and fields such
  // as frameId.
  const element = async (id: string) =>
    (await readBoardFile(join(folder, path))).canvas.document.elements.find((each) => each.id === id);
  return { folder, call, element, draw: (...steps: object[]) => call('draw', { steps }) };
}

/**
 * Without a width and height the box gets the default of 180 by 80, on which the numbers below
 * rest.
 */
const box = (id: string, x: number, y = 0) => ({ type: 'add_shape', shape: 'rectangle', id, label: id, x, y });
/**
 * Needs elements a and b on the board, or earlier in the same call.
 */
const arrow = { type: 'add_arrow', id: 'ab', from: 'a', to: 'b', label: 'yes' };

test('labels and arrows follow an element that is moved, renamed and deleted', async () => {
  const { call, draw, element } = await connect();
  // The arrow keeps a gap of 6 at both ends: it starts at 180 + 6 = 186 and ends at 400 - 6 = 394,
  // which makes it 208 wide. Both boxes have their centre at y 40, so its height is 0.
  expect(await draw(box('a', 0), box('b', 400), arrow)).toEqual({
    revision: 2,
    bounds: { x: 0, y: 0, width: 580, height: 80 },
    changed: [
      { id: 'a', type: 'rectangle', x: 0, y: 0, width: 180, height: 80, text: 'a' },
      { id: 'b', type: 'rectangle', x: 400, y: 0, width: 180, height: 80, text: 'b' },
      { id: 'ab', type: 'arrow', x: 186, y: 40, width: 208, height: 0, text: 'yes', from: 'a', to: 'b' },
    ],
  });

  // Twenty characters of 16 are 320 wide, and 10 on either side make the box 340. Its centre is
  // now at -80 + 170 = 90, right below that of a, so the arrow runs straight down from 80 + 6 = 86
  // to 300 - 6 = 294.
  const moved = await draw({ type: 'update_element', id: 'b', patch: { x: -80, y: 300, text: '字'.repeat(20) } });
  expect(moved.changed).toMatchObject([
    { id: 'b', width: 340 },
    { id: 'ab', x: 90, y: 86, width: 0, height: 208 },
  ]);
  // One line is 22.4 high and centred in the box: 300 + (80 - 22.4) / 2 = 328.8.
  expect(await element('b_label')).toMatchObject({ x: -70, y: 328.8, width: 320 });
  // The middle of the arrow is at 86 + 104 = 190, and half a line above that is 178.8.
  expect(await element('ab_label')).toMatchObject({ x: 70, y: 178.8 });

  await draw({ type: 'delete_element', id: 'b' });
  // The arrow goes with b, so a must lose its reference to it and keep only its label.
  expect((await element('a'))?.boundElements).toEqual([{ id: 'a_label', type: 'text' }]);
  // The id is free again after the deletion. The new box spans 100 to 280 by 40 to 120 and so cuts
  // the corner of a without lying inside it.
  expect((await draw(box('b', 100, 40))).overlaps).toEqual([['a', 'b']]);
  await call('import_image', { imagePath: 'logo.svg', x: 0, y: 200 });
  expect((await call('read_board')).elements).toMatchObject([{ id: 'a' }, { id: 'b', text: 'b' }, { type: 'image' }]);
});

test('a page holds what lies inside it and takes that along, and elbow arrows keep their right angles', async () => {
  const { folder, draw, element } = await connect();
  // Drawn after the boxes, yet it has to take in those that already lie within it.
  const page = { type: 'add_page', pageId: 'home', name: 'Home', x: 0, y: 0, width: 390, height: 800 };
  // The bar is exactly as wide as the page, so touching its edges must still count as inside.
  await draw(box('out', 600), { ...box('bar', 0), width: 390 }, box('in', 100, 300), page, {
    ...arrow,
    from: 'in',
    to: 'out',
  });
  // An unknown id gives undefined, which does not equal null, so a misspelt one cannot pass as an
  // element without a page.
  const frames = async (...ids: string[]) => (await Promise.all(ids.map(element))).map((each) => each?.frameId);
  // The arrow leads out of the page and therefore belongs to none, while a label shares the page
  // of its box.
  expect(await frames('bar', 'in', 'in_label', 'out', 'ab')).toEqual([
    'frame_home',
    'frame_home',
    'frame_home',
    null,
    null,
  ]);

  const stored = await readBoardFile(join(folder, path));
  // Both ends sit in the middle of a bottom edge, so the arrow leaves both boxes downwards.
  const drawnByUser = {
    elbowed: true,
    startBinding: { elementId: 'in', fixedPoint: [0.5, 1] },
    endBinding: { elementId: 'out', fixedPoint: [0.5, 1] },
  };
  for (const each of stored.canvas.document.elements) if (each.id === 'ab') Object.assign(each, drawnByUser);
  writeFiles(folder, { [path]: JSON.stringify(stored) });
  // Moves the page by -300 and 100. The arrow then starts at -200 + 90 = -110 and 400 + 80 = 480,
  // and ends at 690 and 80. Since both ends face down, it turns 24 below the lower one. Relative
  // to the start, the end is at 690 + 110 = 800 and 80 - 480 = -400.
  await draw({ type: 'update_element', id: 'frame_home', patch: { x: -300, y: 100 } });
  expect(await element('in')).toMatchObject({ x: -200, y: 400 });
  expect(await element('in_label')).toMatchObject({ frameId: 'frame_home', y: 428.8 });
  expect(await element('ab')).toMatchObject({
    x: -110,
    y: 480,
    points: [
      [0, 0],
      [0, 24],
      [800, 24],
      [800, -400],
    ],
  });

  // With both ends inside the page, an arrow and its label belong to the page too.
  await draw({ ...arrow, id: 'inner', from: 'bar', to: 'in' });
  expect(await frames('inner', 'inner_label')).toEqual(['frame_home', 'frame_home']);
  // The page now ends at x 90, so the box leaves it, and the arrow that no longer has both ends
  // inside leaves with it.
  await draw({ type: 'update_element', id: 'in', patch: { x: 300 } });
  expect(await frames('inner', 'inner_label', 'in')).toEqual([null, null, null]);

  // What lay on the page is released, so that nothing refers to a frame that is gone.
  await draw({ type: 'delete_element', id: 'frame_home' });
  expect(await frames('bar', 'in', 'in_label')).toEqual([null, null, null]);

  // A group of the user's is moved as a whole, so a page holds all of it or nothing.
  await draw(box('g1', 900), box('g2', 1200), box('g3', 900, 300), box('g4', 900, 500));
  const grouped = await readBoardFile(join(folder, path));
  const groups: Record<string, string> = { g1: 'across', g2: 'across', g3: 'inside', g4: 'inside' };
  for (const each of grouped.canvas.document.elements) if (groups[each.id]) each.groupIds = [groups[each.id]];
  writeFiles(folder, { [path]: JSON.stringify(grouped) });
  // The page spans 890 to 1280 by -10 to 790. g2 reaches to 1380, which keeps g1 out as well,
  // while g3 and g4 both fit. The page id can be used again because its frame was deleted.
  await draw({ ...page, x: 890, y: -10 });
  expect(await frames('g1', 'g2', 'g3', 'g4')).toEqual([null, null, 'frame_home', 'frame_home']);
});

test("a new text wraps in the user's boxes and texts, which keep their width", async () => {
  const { folder, draw, element } = await connect();
  const stored = await readBoardFile(join(folder, path));
  const drawn = (id: string, type: string, fields: object) => ({ ...createBoardElement(id, type, 0, 0), ...fields });
  // The text holds the line breaks of the last wrapping, originalText the words without them. A
  // new wrapping has to start from the latter.
  const written = { text: 'The order\nis valid', originalText: 'The order is valid', fontSize: 20, lineHeight: 1.25 };
  const label = { ...written, y: 5, width: 100, height: 50, verticalAlign: 'top' };
  const [user, diamond, agents] = ['6OxyFmwxT2Yky_TwlRT9P', 'A1ZKrtyH-J_GHcLlSrZIL', 'order'];
  stored.canvas.document.elements = [
    drawn(user, 'rectangle', { width: 160, height: 100 }),
    drawn('in-user', 'text', { ...label, containerId: user }),
    drawn(diamond, 'diamond', { x: 300, width: 200, height: 80 }),
    drawn(agents, 'rectangle', { x: 600, width: 120, height: 60 }),
    drawn('in-agents', 'text', { ...label, containerId: agents }),
    drawn('note', 'text', { ...written, y: 300, width: 120, height: 50, autoResize: false }),
  ];
  writeFiles(folder, { [path]: JSON.stringify(stored) });

  const update = (id: string, patch: object) => ({ type: 'update_element', id, patch });
  const german = { text: 'Die Bestellung ist gültig.' };
  await draw(
    update(user, german),
    update(diamond, { text: 'Gültigkeitsprüfung' }),
    update(agents, german),
    update('note', german),
  );
  // The label may be 160 - 2 * 5 = 150 wide. Its two lines of 20 * 1.25 = 25 are 50 high and fit,
  // so the box keeps its size.
  expect(await element(user)).toMatchObject({ width: 160, height: 100 });
  const wrapped = { text: 'Die Bestellung\nist gültig.', originalText: german.text, height: 50 };
  expect(await element('in-user')).toMatchObject({ ...wrapped, x: 5, y: 5, width: 150 });
  // A diamond has room for text only around its middle: 90 of its 200. A single long word is
  // broken there, and the second line makes the shape grow from 80 to 100.
  expect(await element(diamond)).toMatchObject({ width: 200, height: 100 });
  expect(await element(`${diamond}_label`)).toMatchObject({ text: 'Gültigkeit\nsprüfung', width: 90 });
  const narrow = { ...wrapped, text: 'Die\nBestellung\nist gültig.', height: 75 };
  // Only 110 is left for the label, which gives three lines. They are 75 high, and with 5 above
  // and below the box grows to 85 instead of getting wider.
  expect(await element(agents)).toMatchObject({ width: 120, height: 85 });
  expect(await element('in-agents')).toMatchObject(narrow);
  expect(await element('note')).toMatchObject({ ...narrow, width: 120 });

  // At size 40, three characters fit into 150. One line has only two, because the closing bracket
  // may not begin the next line and so takes the character before it along. Five lines of 50 plus
  // 10 make the height 260.
  await draw(update(user, { text: '订单有效，可以发货（今天）。', fontSize: 40 }), update('note', { fontSize: 10 }));
  expect(await element('in-user')).toMatchObject({ text: '订单有\n效，可\n以发货\n（今\n天）。', y: 5 });
  expect(await element(user)).toMatchObject({ width: 160, height: 260 });
  expect(await element('note')).toMatchObject({ text: 'Die Bestellung ist\ngültig.', width: 120, height: 25 });
  // A wider box is wrapped anew from the original words: 290 holds seven characters of 40.
  await draw(update(user, { width: 300 }));
  expect(await element('in-user')).toMatchObject({ text: '订单有效，可以\n发货（今天）。', width: 290 });
});

test('calls that come at the same time are all stored', async () => {
  const { call, draw } = await connect();
  // Each call reads the board and writes it back later, so calls that overlap meet a changed
  // revision and must try again. The creation and eight drawings make revision 9, with no box
  // lost.
  await Promise.all(Array.from({ length: 8 }, (_, index) => draw(box(`box${index}`, index * 300))));
  const { revision, elements } = await call('read_board');
  expect([revision, elements.length]).toEqual([9, 8]);
});

test('explains errors to the model, changes nothing then, and stays in the workspace', async () => {
  const { folder, call, draw } = await connect();
  const outside = testFolder(['secret.png']);
  // One link leads to a folder outside. The other names a file that does not exist yet, so
  // creating a board through it would put the file outside.
  symlinkSync(outside, join(folder, 'link'));
  symlinkSync(join(outside, 'a.vboard'), join(folder, 'missing.vboard'));
  const before = readFileSync(join(folder, path), 'utf8');

  // The first step is valid by itself, which shows that it is not kept when the second one fails.
  expect(await draw(box('a', 0), arrow)).toMatch(
    /^Nothing was drawn. Step 2 \(add_arrow\) failed: element not found: b/,
  );
  expect(await draw(box('a', 0), box('a', 300))).toContain('the id "a" is taken');
  expect(await draw({ ...box('a', 0), colour: 'red' })).toContain('colour');
  expect(await call('create_board', { title: 'Again' })).toContain('board already exists');
  // Four ways out: a parent folder, a new folder behind a link, a link without a target, and an
  // absolute path.
  for (const away of ['../a.vboard', 'link/new/a.vboard', 'missing.vboard', join(outside, 'a.vboard')]) {
    expect(await call('create_board', { path: away, title: 'A' })).toContain('outside the workspace');
  }
  expect(await call('import_image', { imagePath: 'link/secret.png', x: 0, y: 0 })).toContain('outside the workspace');
  // Compares the exact text of the board and the names in the other folder, so any trace of the
  // failed calls would show.
  expect([readFileSync(join(folder, path), 'utf8'), readdirSync(outside)]).toEqual([before, ['secret.png']]);
});
