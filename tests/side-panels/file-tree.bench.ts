/*
 * Measures the file tree of the side panel in a running program and yields two figures: how evenly
 * frames are drawn while the agent writes 1,000 files, and how long a tree of 100,000 files takes
 * to appear compared with a plain recursive listing. Scripts evaluated in the page take the times
 * there and leave them in global variables, which later calls read. The first figure has to come
 * before the large tree is created, so that the tree is still small while its frames are counted.
 */
import { mkdirSync, readdirSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { type Reply, startScriptedProvider } from '../../platform/agent-server/testing/scripted-provider.ts';
import { RunningCloud } from '../../platform/cloud/testing/running-cloud.ts';
import { startTestDisplay } from '../../platform/desktop-shell/testing/test-display.ts';
import { type Figure, median, percentile, ratio } from '../../scripts/figure.ts';
import { ConversationView } from '../session/testing/conversation-view.ts';
import { selectOwnModel } from '../session/testing/own-model.ts';
import { PageAgent } from '../testing/page-agent.ts';
import { RunningProgram } from '../testing/running-program.ts';
import { TestHome } from '../testing/test-home.ts';
import { WorkWindow } from '../testing/work-window.ts';
import { PanelView } from './testing/panel-view.ts';

const FOLDERS = 1000;
const FILES_PER_FOLDER = 100;
const ROUNDS = 7;
const WRITTEN_FILES = 1000;
/** The agent server reports at most this many changes of one command. */
const FILES_PER_COMMAND = 200;
/** Two frames of a display with 60 Hz. */
const FRAME_GOAL_MS = 33.5;

/** Measures from the next click to the frame after the one in which the tree has rows. */
const WATCH_TREE = `void (treeTime = new Promise((resolve) => addEventListener('click', ({ timeStamp }) => {
  const look = () => requestAnimationFrame(
    document.querySelector('[role=treeitem]') ? () => resolve(performance.now() - timeStamp) : look);
  look();
}, { once: true, capture: true })))`;

/**
 * `watching` always holds the id of the next requested frame, so cancelling it ends the loop.
 * `frameTimes` starts empty on each evaluation.
 */
const WATCH_FRAMES = `frameTimes = [];
requestAnimationFrame(function next(now) { frameTimes.push(now); watching = requestAnimationFrame(next); })`;

export const title = 'The file tree';

/**
 * The `finally` block also runs when the caller stops after the first figure, so the started
 * servers and the display don't stay behind.
 */
export async function* measure(): AsyncIterable<Figure> {
  const [cloud, display, model] = await Promise.all([
    RunningCloud.start(),
    startTestDisplay(),
    startScriptedProvider(),
  ]);
  const home = new TestHome();
  const program = await RunningProgram.start({ home, cloud, display: display.name });
  try {
    const { page } = program;
    const [view, panel, agent] = [new ConversationView(page), new PanelView(page), new PageAgent(program)];
    await program.signIn();
    const workspace = await agent.defaultWorkspace();
    await agent.ensureStarted();
    await program.request('halden:updatePermissionMode', { workspaceId: workspace.id, mode: 'allow' });
    await selectOwnModel(program, model.url);
    await new WorkWindow(program).reload();
    model.reply('Ready.');
    await view.start('Files');
    await view.says('Ready.');
    await panel.open();
    await panel.add('文件');

    // Queues the whole turn before the message is sent: 1000 / 200 = 5 commands, then the closing
    // text.
    model.reply(...writingCommands(), 'All written.');
    yield await frameFigure(page, async () => {
      await view.send('Write');
      await view.says('All written.');
      await panel.file('file-1.md').waitFor();
    });

    fill(home.defaultWorkspace);
    const [ours, bare]: [number[], number[]] = [[], []];
    for (let round = 0; round < ROUNDS; round += 1) {
      // Closing the tab makes each round build the tree anew instead of showing one that is
      // already there.
      await panel.button('关闭 全部文件').click();
      await panel.open();
      await panel.button('打开页面').click();
      // Has to stand between the two clicks, as the listener takes just the next one. `void` keeps
      // this call from waiting for the promise; reading `treeTime` after the click waits for it.
      await page.evaluate(WATCH_TREE);
      await page.getByRole('menuitem', { name: '文件', exact: true }).click();
      ours.push(await page.evaluate<number>('treeTime'));
      // Lists the same folder directly after the tree was shown, so both medians come from the
      // same rounds and files.
      const start = performance.now();
      listWithStat(home.defaultWorkspace);
      bare.push(performance.now() - start);
    }
    const times = { ours: median(ours), bare: median(bare), unit: 'ms' };
    yield ratio('100,000 files shown, against a bare listing with stat', times, { atMost: 2 });
  } finally {
    // The program goes first because it uses the others, and the display goes last because the
    // program's window is on it.
    await program.stop();
    await Promise.all([cloud.stop(), model.close(), home.remove()]);
    await display.stop();
  }
}

function writingCommands(): Reply[] {
  return Array.from({ length: WRITTEN_FILES / FILES_PER_COMMAND }, (_, index) => {
    // The ranges join without gap or overlap: index 0 gives `seq 1 200` and index 4 gives `seq 801
    // 1000`. The outer `$(` and the `$n` below are left to the shell.
    const numbers = `$(seq ${index * FILES_PER_COMMAND + 1} ${(index + 1) * FILES_PER_COMMAND})`;
    return [{ call: 'bash', input: { command: `for n in ${numbers}; do echo $n > file-$n.md; done; sleep 0.5` } }];
  });
}

async function frameFigure(page: Page, work: () => Promise<void>): Promise<Figure> {
  await page.evaluate(WATCH_FRAMES);
  await work();
  const times = await page.evaluate<number[]>('cancelAnimationFrame(watching), frameTimes');
  // Turns times into gaps: 0, 16 and 50 become 16 and 34. After `slice(1)`, the same index in
  // `times` is the frame before.
  const frames = times.slice(1).map((time, index) => time - (times[index] ?? time));
  const slow = percentile(frames, 99);
  // The result is rounded like the goal's text: 33.4 ms is printed as 33 and meets the limit of
  // 33.5.
  return {
    name: '99 of 100 frames while the agent writes 1,000 files',
    result: `${slow.toFixed(0)} ms`,
    detail: `${frames.length} frames, the slowest ${Math.max(...frames).toFixed(0)} ms`,
    goal: { text: 'at most 33 ms', met: slow <= FRAME_GOAL_MS },
  };
}

function fill(root: string): void {
  const words = ['Report', 'notes', '会议纪要', 'index'];
  for (let folder = 0; folder < FOLDERS; folder += 1) {
    // Spreads the folders over 40 projects with 25 parts each; folder 41 becomes `Project 1/Part
    // 41`.
    const path = join(root, `Project ${folder % 40}`, `Part ${folder}`);
    mkdirSync(path, { recursive: true });
    for (let file = 0; file < FILES_PER_FOLDER; file += 1)
      writeFileSync(join(path, `${words[file % 4]}-${file}.md`), '');
  }
}

/**
 * Calls stat on every entry, also on plain files, and does so one after another.
 */
function listWithStat(folder: string): void {
  for (const name of readdirSync(folder)) {
    const path = join(folder, name);
    if (statSync(path).isDirectory()) listWithStat(path);
  }
}
