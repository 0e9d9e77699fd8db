/*
 * Two stages, one per language, walk side by side through the same sorted list of views. On each
 * stage a view is opened once and then restyled, photographed and searched for faults in every
 * look asked for. The findings of a view come back as a set of lines, which go to `report` with
 * the view's name and language. A view that throws is reported as well, and the walk goes on with
 * the next one.
 */
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import type { Language } from '@velmor/shared/actions/window';
import { accessibilityFindings, textFindings } from './findings.ts';
import { type Progress, Stage } from './stage.ts';
import type { View } from './view.ts';
import { views } from './views.ts';

const NARROW = { width: 900, height: 650 };
const WIDE = { width: 1440, height: 900 };

interface Look {
  theme: 'light' | 'dark';
  size: typeof NARROW;
}

const ALL_LOOKS = [NARROW, WIDE].flatMap((size): Look[] => [
  { size, theme: 'light' },
  { size, theme: 'dark' },
]);

/** For one step of a view. */
const LIMIT_MS = 30_000;
/**
 * The position here is the sort rank, so the views of a signed-out user come first and those of a
 * user at work last.
 */
const ORDER: Progress[] = ['signed out', 'new', 'at work'];

interface PictureOptions {
  /** Receives "<view>-<theme>-<language>-<width>.png". */
  folder: string;
  /** The beginnings of the names of the wanted views; all when there are none. */
  names: string[];
  /** Only the narrow window, light in Chinese and dark in English. */
  quick?: boolean;
  report(line: string): void;
}

/**
 * Shows every view in both languages, themes and widths, takes a picture of each, and reports what is wrong with it.
 * @public `scripts/pictures.mjs` loads it at run time.
 */
export async function takePictures({ folder, names, quick = false, report }: PictureOptions): Promise<void> {
  mkdirSync(folder, { recursive: true });
  // `filter` makes a new array, so the sort does not reorder the shared `views`.
  const wanted = views
    .filter(({ name }) => names.length === 0 || names.some((start) => name.startsWith(start)))
    .sort((a, b) => ORDER.indexOf(a.user) - ORDER.indexOf(b.user));
  // A quick run takes 2 pictures of a view, one in each language; a full run takes 8, because the
  // theme is then ignored and both languages get all four looks.
  const looksIn = (theme: Look['theme']) => (quick ? [{ size: NARROW, theme }] : ALL_LOOKS);
  await Promise.all([
    pictureIn('zh', looksIn('light'), wanted, folder, report),
    pictureIn('en', looksIn('dark'), wanted, folder, report),
  ]);
}

async function pictureIn(
  language: Language,
  looks: Look[],
  wanted: View[],
  folder: string,
  report: (line: string) => void,
) {
  // Each end goes to the front, so what was started last is ended first.
  const ends: (() => Promise<void>)[] = [];
  try {
    const stage = await Stage.start(language, (end) => ends.unshift(end));
    stage.page.context().setDefaultTimeout(LIMIT_MS);
    for (const view of wanted) {
      try {
        for (const line of await pictureView(stage, view, looks, folder)) report(`${view.name} (${language}): ${line}`);
      } catch (error) {
        report(`${view.name} (${language}) FAILED: ${error}`);
        stage.mustReload = true;
        await stage.page.screenshot({ path: join(folder, `${view.name}-${language}-FAILED.png`) });
      }
    }
  } finally {
    for (const end of ends) await end();
  }
}

async function pictureView(stage: Stage, view: View, looks: Look[], folder: string): Promise<Set<string>> {
  // A set, because one fault often shows in several looks: a text finding names only the width, so
  // light and dark at 900 px give one line.
  const findings = new Set<string>();
  try {
    if (looks[0]) await stage.page.setViewportSize(looks[0].size);
    await stage.show(view);
    // Read only after `show`, because the view may have put another window here.
    const page = stage.shown;
    for (const { size, theme } of looks) {
      if (!view.fixedSize) await page.setViewportSize(size);
      await stage.program.request('app:setTheme', { theme });
      await page.waitForFunction(isDrawnIn(theme === 'dark'));
      const name = `${view.name}-${theme}-${stage.language}-${size.width}.png`;
      await page.screenshot({ path: join(folder, name), animations: 'disabled' });
      const texts = await textFindings(page, view.chineseFile ? undefined : stage.language);
      for (const line of texts) findings.add(`${size.width} px, ${line}`);
      // Compared by identity, which works because the looks reuse the `NARROW` object itself.
      if (size === NARROW) for (const line of await accessibilityFindings(page)) findings.add(`${theme}, ${line}`);
    }
  } finally {
    await stage.leave();
  }
  return findings;
}

/** Diagrams are drawn anew for another theme. */
const isDrawnIn = (dark: boolean) =>
  `document.documentElement.classList.contains('dark') === ${dark} && !document.querySelector('[data-dark="${!dark}"]')`;
