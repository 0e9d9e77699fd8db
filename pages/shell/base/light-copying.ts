/**
 * Gives text that is copied from a dark page the light theme's colours. The browser writes the computed colours into the
 * clipboard, and most documents are white. So the page has the light theme's variables until the clipboard is written.
 * The class "dark" stays, because without it the views would draw everything anew.
 */
export function installLightCopying(): void {
  // On the window, so that it runs after the listeners that write the clipboard themselves.
  window.addEventListener('copy', ({ defaultPrevented }) => {
    const root = document.documentElement;
    const selection = window.getSelection();
    if (defaultPrevented || !root.classList.contains('dark') || !selection || selection.isCollapsed) return;
    root.setAttribute('data-copying', '');
    updateClosedDetails(selection);
    // The next frame is drawn after this, so the light colours never show.
    requestAnimationFrame(() => root.removeAttribute('data-copying'));
  });
}

/** The browser also copies the boxes in there, but updates their colours only when it is asked for them. */
function updateClosedDetails(selection: Selection): void {
  for (const content of document.querySelectorAll('details:not([open]) > :not(summary)')) {
    if (selection.containsNode(content, true)) void getComputedStyle(content).color;
  }
}
