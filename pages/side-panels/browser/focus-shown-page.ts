/**
 * Gives the keyboard to the page of the shown tab, as browsers do after their own controls were used. The next key for a
 * reload then reloads this page, and not the window with the pages of all tabs.
 */
export function focusShownPage(): void {
  document.querySelector<HTMLElement>('page-view:not([inert])')?.focus({ preventScroll: true });
}

/** Does the same once a tab has been opened or chosen, unless the user is writing elsewhere by then. */
export async function focusPageAfter(change: Promise<unknown>): Promise<void> {
  const used = document.activeElement;
  await change;
  // The page can take the focus once it is shown.
  requestAnimationFrame(() => document.activeElement === used && focusShownPage());
}
