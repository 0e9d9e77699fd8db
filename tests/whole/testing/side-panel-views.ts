/*
 * Lists the states of the side panel, each as a view that opens a stored or live session and then
 * brings a file, a page or a board into the panel. `show` sends the page the event for a path or
 * an address, while `openPanel` and `openFiles` go through the buttons. Files are written into the
 * first project just before they are shown. Each view ends by waiting for something that appears
 * only when its content, or its error message, is there.
 */
import { createBoardElement, createEmptyBoard } from '../../../packages/main/browser/boards/board-document.ts';
import { until } from '../../../shared/testing/until.ts';
import { startLocalSite } from '../../browser/testing/local-site.ts';
import { bookOf, fixture, mailOf, PLATE_DXF } from '../../side-panels/testing/sample-files.ts';
import { zipOf } from '../../side-panels/testing/zip-writer.ts';
import type { Stage } from './stage.ts';
import type { View } from './view.ts';

/**
 * A function, because each stage has its own page and its own language for the title. The locator
 * looks the region up anew at every use, so it can be built before the panel is open.
 */
const panel = (stage: Stage) => stage.page.getByRole('region', { name: stage.text('halden.workPanel.title') });

/** As a click on a file or link in the conversation does. */
const show = ({ page }: Stage, target: { path?: string; url?: string }) =>
  page.evaluate(`dispatchEvent(new CustomEvent('browser:open-url-in-tab', { detail: ${JSON.stringify(target)} }))`);

async function openPanel(stage: Stage): Promise<void> {
  await stage.openSession(stage.say('三季度区域毛利报告', 'Q3 margin by region'));
  // Each session remembers whether its panel is open.
  if (!(await panel(stage).isVisible())) await stage.button('sessionHeader.openFilePanel').click();
  await panel(stage).waitFor();
}

async function openFiles(stage: Stage): Promise<void> {
  await openPanel(stage);
  await stage.button('halden.workPanel.addPage', panel(stage)).click();
  await stage.page.getByRole('menuitem', { name: stage.text('halden.filesPanel.file'), exact: true }).click();
  // The page exists before its tree is filled, so the first entry is awaited.
  await panel(stage).getByRole('treeitem').first().waitFor();
}

/** A file of each family, with a text that its preview shows. */
const PREVIEWS: { name: string; content: string | Uint8Array; shows?: string; notice?: string }[] = [
  {
    name: 'margin.py',
    content: 'def margin(df):\n    """By region"""\n    return 1 - df.cost / df.sales  # 含运费\n',
    shows: 'margin',
  },
  { name: 'notes.md', content: '# Margins\n\n- East **31.8%**\n\n| a | b |\n|--|--|\n| 1 | 2 |\n', shows: 'East' },
  { name: 'margin.xlsx', content: fixture('margin.xlsx'), shows: '4,286' },
  { name: 'report.pdf', content: fixture('report.pdf') },
  { name: 'report.docx', content: fixture('report.docx') },
  { name: 'review.pptx', content: fixture('review.pptx') },
  { name: 'chart.png', content: fixture('chart.png') },
  { name: 'report.eml', content: mailOf('<p>Hello</p><img src="cid:chart">'), shows: 'margin.csv' },
  { name: 'story.epub', content: bookOf('<p>Once</p>') },
  {
    name: 'files.zip',
    content: zipOf([
      ['a/report.md', 'text'],
      ['a/data.csv', '1,2'],
    ]),
    shows: 'report.md',
  },
  { name: 'plate.dxf', content: PLATE_DXF },
  { name: 'damaged.pdf', content: 'no PDF', notice: 'filePreview.damaged' },
  { name: 'plan.dwg', content: 'AC1032', notice: 'filePreview.unsupported' },
  { name: 'empty.txt', content: '', notice: 'filePreview.empty' },
];

/**
 * The ending matters: the view of the broken board uses the same one to get the board's error
 * message instead of a text preview.
 */
const BOARD = 'plan.vboard';

/**
 * Builds the board's file content, with two boxes side by side. Box `a` reaches from x 0 to 180
 * and box `b` starts at 260, which leaves a gap of 80; both start at y 100.
 */
function boardOf({ say }: Stage): string {
  const board = createEmptyBoard({ title: say('计划', 'Plan') });
  // The created element is spread first, so that the size and colour below replace its defaults.
  const box = (id: string, x: number, backgroundColor: string) => ({
    ...createBoardElement(id, 'rectangle', x, 100),
    width: 180,
    height: 90,
    backgroundColor,
  });
  board.canvas.document.elements.push(box('a', 0, '#a5d8ff'), box('b', 260, '#b2f2bb'));
  return JSON.stringify(board);
}

/**
 * Served as a page by itself and also placed after an opening `head` tag in a file. Both work,
 * because an HTML parser ends the head at the `body` tag and adds the missing closing tags. The
 * title must stay `Stores`, as the browser views wait for it in the current tab.
 */
const SITE = `<title>Stores</title><body style="font: 14px sans-serif; margin: 24px"><h1>Stores</h1><p>48 stores, 45 done.</p>`;

/** The panel beside the conversation: files, artifacts, previews, browser and board. */
export const sidePanelViews: View[] = [
  {
    name: 'panel-empty',
    user: 'at work',
    async open(stage) {
      await stage.openSession(stage.say('董事会汇报提纲', 'Board briefing outline'));
      // Clicks without looking first, unlike `openPanel`, so the panel of this session must still
      // be closed.
      await stage.button('sessionHeader.openFilePanel').click();
      await panel(stage).waitFor();
    },
  },
  {
    name: 'panel-add-menu',
    user: 'at work',
    async open(stage) {
      await openPanel(stage);
      await stage.button('halden.workPanel.addPage', panel(stage)).click();
      await stage.page.getByRole('menu').waitFor();
    },
  },
  { name: 'panel-files', user: 'at work', open: openFiles },
  {
    name: 'panel-files-preview',
    user: 'at work',
    async open(stage) {
      await openFiles(stage);
      // The folder is opened first, since its files join the tree only then. The script comes from
      // `workOnReport`, and `by_region` is a name inside it, so the wait proves that the content
      // is shown and not just the file name.
      await panel(stage).getByRole('treeitem', { name: 'scripts' }).click();
      await panel(stage).getByRole('treeitem', { name: 'margin.py' }).click();
      await panel(stage).getByText('by_region').waitFor();
    },
  },
  {
    name: 'panel-artifacts',
    user: 'at work',
    async open(stage) {
      // Needs the session in which the scripted model presented its files, `sales.csv` among them.
      // The pattern holds both languages, as this button's text is not taken from the catalogue.
      await stage.openSession(stage.say('三季度区域毛利报告', 'Q3 margin by region'));
      await stage.page
        .getByRole('main')
        .getByRole('button', { name: /查看全部产物|View all artifacts/ })
        .first()
        .click();
      await panel(stage).getByText('sales.csv').first().waitFor();
    },
  },
  ...PREVIEWS.map(
    ({ name, content, shows, notice }): View => ({
      name: `preview-${name.replace('.', '-')}`,
      user: 'at work',
      chineseFile: true,
      async open(stage) {
        await stage.openSession(stage.say('董事会汇报提纲', 'Board briefing outline'));
        // `write` returns the absolute path, which the event needs. With `margin.py` the file
        // becomes `files/margin.py` and the view `preview-margin-py`.
        await show(stage, { path: stage.write(`files/${name}`, content) });
        await panel(stage).getByText(name).first().waitFor();
        await panel(stage)
          .getByRole('status', { name: stage.text('common.loading') })
          .waitFor({ state: 'detached' });
        // A `notice` is a key of the catalogue, while `shows` is literal text from the file. So
        // `empty.txt` waits for the translated notice and `margin.xlsx` for `4,286`; `chart.png`
        // has neither and is done when the loading status is gone.
        const text = notice ? stage.text(notice) : shows;
        if (text) await panel(stage).getByText(text).first().waitFor();
      },
    }),
  ),
  {
    name: 'panel-browser',
    user: 'at work',
    async open(stage) {
      const site = await startLocalSite({ '/': SITE });
      // Registered right after the start, so that the site is also closed if a later step of this
      // view fails and the stage is left.
      stage.afterwards(site.close);
      await stage.openSession(stage.say('董事会汇报提纲', 'Board briefing outline'));
      await show(stage, { url: site.origin });
      await panel(stage).locator('[aria-current="page"]').getByText('Stores').waitFor();
    },
  },
  {
    name: 'panel-browser-failed',
    user: 'at work',
    async open(stage) {
      await stage.openSession(stage.say('董事会汇报提纲', 'Board briefing outline'));
      // The view relies on no server listening at this local port, so that loading fails and the
      // error page appears.
      await show(stage, { url: 'http://127.0.0.1:9/' });
      await panel(stage).getByText(stage.text('halden.browser.error.title')).waitFor();
    },
  },
  {
    name: 'panel-browser-edit',
    user: 'at work',
    async open(stage) {
      await stage.openSession(stage.say('董事会汇报提纲', 'Board briefing outline'));
      await show(stage, { path: stage.write('site/index.html', `<!DOCTYPE html>\n<html><head>${SITE}</html>`) });
      await panel(stage).locator('[aria-current="page"]').getByText('Stores').waitFor();
      const canvas = stage.page.locator('page-view:visible canvas');
      await stage.button('halden.browser.editor.edit', panel(stage)).click();
      // A click counts once the picker has arrived in the page, which shows in the cursor.
      await until('the picker', async () => {
        // The position differs at each try, with x from 40 to just below 49, so that the pointer
        // really moves and the page gets a new event.
        await canvas.hover({ position: { x: 40 + Math.random() * 9, y: 40 } });
        // Without a `style` attribute the result is undefined, which counts as not ready, and
        // `until` tries again.
        return (await canvas.getAttribute('style'))?.includes('crosshair');
      });
      // Selects the element under this point, which opens the edit panel awaited next.
      await canvas.click({ position: { x: 40, y: 40 } });
      await stage.page.getByTestId('browser-edit-panel').waitFor();
    },
  },
  {
    name: 'panel-board',
    user: 'at work',
    async open(stage) {
      await stage.openSession(stage.say('董事会汇报提纲', 'Board briefing outline'));
      await show(stage, { path: stage.write(BOARD, boardOf(stage)) });
      // Waits for the saved status together with a canvas, so the picture shows the drawn board
      // and not a state in between.
      await stage.page.locator('[data-board-status="saved"] canvas').first().waitFor();
    },
  },
  {
    name: 'panel-board-failed',
    user: 'at work',
    async open(stage) {
      await stage.openSession(stage.say('董事会汇报提纲', 'Board briefing outline'));
      // A single brace is incomplete JSON, so the board cannot be parsed and the panel shows its
      // message.
      await show(stage, { path: stage.write('broken.vboard', '{') });
      await panel(stage).getByText(stage.text('halden.board.cannotOpen')).waitFor();
    },
  },
];
