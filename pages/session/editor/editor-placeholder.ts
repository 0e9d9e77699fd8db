const STYLE_ID = 'editor-placeholder-style';

/** Lets an empty element of the class "empty-editor" show its "data-placeholder". */
export function installPlaceholderStyle(): void {
  if (document.getElementById(STYLE_ID)) return;
  const style = document.createElement('style');
  style.id = STYLE_ID;
  style.textContent =
    '.empty-editor:empty::before { content: attr(data-placeholder); color: var(--ink-3); pointer-events: none; }';
  document.head.append(style);
}
