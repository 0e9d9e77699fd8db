/*
 * Runs the quick form of the picture taking over the views named here and passes only when nothing
 * at all is reported, failed views included.
 */
import { expect, it, onTestFinished } from 'vitest';
import { TestHome } from '../testing/test-home.ts';
import { takePictures } from './testing/take-pictures.ts';

/** What a user sees all the time. `scripts/pictures.mjs` looks at every view. */
const MAIN_VIEWS = ['login', 'frame-empty', 'conversation-answer', 'conversation-steps', 'panel-files'];

it('shows the main views whole and legibly, light in Chinese and dark in English', async () => {
  const home = new TestHome();
  onTestFinished(() => home.remove());
  const findings: string[] = [];
  const report = (line: string) => void findings.push(line);
  // The names are beginnings: "login" would also take in a view called "login-failed".
  await takePictures({ folder: home.folder, names: MAIN_VIEWS, quick: true, report });
  expect(findings).toEqual([]);
});
