/**
 * How long the page may take to be shown: the first tab waits for the panel's code, and a failed page for its next load.
 */
const SHOW_TIMEOUT_MS = 5000;
const LOOK_AGAIN_MS = 50;

/**
 * Gives the keyboard to the page of the shown tab, as browsers do after their own controls were used. The next key for a
 * reload then reloads this page, and not the window with the pages of all tabs. Whoever uses something else meanwhile
 * keeps the keyboard.
 */
export async function focusPageAfter(change?: Promise<unknown>): Promise<void> {
  const used = document.activeElement;
  await change;
  const deadline = performance.now() + SHOW_TIMEOUT_MS;
  const tryToFocus = () => {
    // The used element may be gone.
    const focused = document.activeElement;
    if ((focused !== used && focused !== document.body) || isWritingElsewhere()) return;
    const page = document.querySelector<HTMLElement>('page-view:not([inert])');
    page?.focus({ preventScroll: true });
    if (document.activeElement !== page && performance.now() < deadline) setTimeout(tryToFocus, LOOK_AGAIN_MS);
  };
  requestAnimationFrame(tryToFocus);
}

export function isWritingElsewhere(): boolean {
  const focused = document.activeElement;
  return !!focused?.matches(':read-write') && !focused.closest('[data-side-panel]');
}
