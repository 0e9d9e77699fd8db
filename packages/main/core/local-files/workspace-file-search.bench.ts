/*
 * Measures a workspace search without a hit against a plain recursive walk of the same temporary
 * folder tree, and yields the ratio of the two medians. Without a hit, the search cannot stop
 * early at its result limit.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type Figure, median, ratio } from '../../../../scripts/figure.ts';
import { searchWorkspaceFiles } from './workspace-file-search.ts';

/**
 * 500 folders with 39 files each make 500 + 19,500 = 20,000 entries. That just reaches the
 * search's own entry limit, so it still reads the last folder, which it enters at 19,961.
 */
const FOLDERS = 500;
const FILES_PER_FOLDER = 39;
const ROUNDS = 31;

export const title = 'Workspace file search';

export async function* measure(): AsyncIterable<Figure> {
  const root = mkdtempSync(join(tmpdir(), 'velmor-search-'));
  try {
    fill(root);
    const ours: number[] = [];
    const bare: number[] = [];
    for (let round = 0; round < ROUNDS; round++) {
      // Both are timed in every round, so a slow spell of the machine affects both.
      ours.push(await timeOf(() => searchWorkspaceFiles(root, 'no such file')));
      bare.push(await timeOf(() => walk(root)));
    }
    const pair = { ours: median(ours), bare: median(bare), unit: 'ms' };
    yield ratio('no hit in 20,000 entries, against a bare walk', pair, { atMost: 2 });
  } finally {
    rmSync(root, { recursive: true });
  }
}

function fill(root: string): void {
  const words = ['Report', 'notes', '会议纪要', 'index'];
  for (let folder = 0; folder < FOLDERS; folder++) {
    const path = join(root, `Project ${folder}`);
    mkdirSync(path);
    for (let file = 0; file < FILES_PER_FOLDER; file++) writeFileSync(join(path, `${words[file % 4]}-${file}.md`), '');
  }
}

async function walk(folder: string): Promise<void> {
  for (const entry of await readdir(folder, { withFileTypes: true })) {
    if (entry.isDirectory()) await walk(join(folder, entry.name));
  }
}

async function timeOf(run: () => Promise<unknown>): Promise<number> {
  const start = performance.now();
  await run();
  return performance.now() - start;
}
