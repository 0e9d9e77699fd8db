import type { ThemeMode } from '@velmor/shared/actions/window';
import type { Locator, Page } from 'playwright-core';
import { signedInUser } from './new-user.ts';
import { type ProgramOptions, type RunningProgram, START } from './running-program.ts';

type ServiceStatus = 'idle' | 'loading' | 'no-workspace' | 'ready' | 'error';

/** A new user whose window shows the work area, ready to use, in Chinese and in the light theme. */
export async function userAtWork(options?: Partial<ProgramOptions>) {
  const user = await signedInUser(options);
  // A sign-in restarts the agent server. The page must not connect to the old one.
  await user.agent.ensureStarted();
  const work = new WorkWindow(user.program);
  // The sign-in did not use the login view, so the page does not know of it yet.
  await work.reload();
  return { ...user, work, page: user.program.page };
}

/** Drives the signed-in main window. */
export class WorkWindow {
  readonly page: Page;

  constructor(private readonly program: RunningProgram) {
    this.page = program.page;
  }

  get sidebar(): Locator {
    return this.page.getByRole('complementary').first();
  }

  /** Waits until the work area shows this state of the agent server. */
  reaches(status: ServiceStatus): Promise<void> {
    return this.page.locator(`[data-service-status="${status}"]`).waitFor({ state: 'attached', ...START });
  }

  /** Also makes the page show workspaces that the test has added without it. */
  async reload(): Promise<void> {
    await this.page.reload(START);
    await this.reaches('ready');
  }

  async setTheme(theme: Exclude<ThemeMode, 'system'>): Promise<void> {
    await this.program.request('app:setTheme', { theme });
    await this.page.waitForFunction(`document.documentElement.classList.contains('dark') === ${theme === 'dark'}`);
  }

  resize(width: number, height: number): Promise<void> {
    return this.page.setViewportSize({ width, height });
  }
}
