import type { AppPage } from '@velmor/desktop-shell';

const FIRST_LOAD_TIMEOUT_MS = 10_000;

/** Calls `run` once: when the page has loaded, has failed, or has taken too long. */
export function afterFirstLoadAttempt(page: Pick<AppPage, 'on'>, run: () => void): void {
  const timer = setTimeout(finish, FIRST_LOAD_TIMEOUT_MS).unref();
  const subscriptions = (['load-finished', 'load-failed', 'process-gone'] as const).map((name) =>
    page.on(name, finish),
  );

  function finish(): void {
    clearTimeout(timer);
    for (const unsubscribe of subscriptions) unsubscribe();
    run();
  }
}
