import type { Progress, Stage } from './stage.ts';

/** One thing to look at. */
export interface View {
  /** Names the pictures: the place first, then the state, as in "login-failed". */
  name: string;
  /** The user who sees it. */
  user: Progress;
  /**
   * Brings it onto the screen of the window, which has just been loaded, and waits until the user sees it. A view in
   * another window sets `stage.shown`. What would disturb the next view is undone by `stage.afterwards`.
   */
  open(stage: Stage): Promise<void>;
  /** It shows content that is Chinese in either language: a sample file, the markets' entries, the host's own names. */
  chineseFile?: boolean;
  /** Its window cannot be resized. */
  fixedSize?: boolean;
}
