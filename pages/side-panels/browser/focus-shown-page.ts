/**
 * Gives the keyboard to the page of the shown tab, as browsers do after their own controls were used. The next key for a
 * reload then reloads this page, and not the window with the pages of all tabs.
 */
export function focusShownPage(): void {
  document.querySelector<HTMLElement>('page-view:not([inert])')?.focus({ preventScroll: true });
}
