/** With Control: the keys that edit text. Every other one that the page leaves alone would be the browser's. */
const EDITING_KEY = /^([acvxyz]|Arrow.*|Home|End|Backspace|Delete|Insert|Enter| )$/i;
const BROWSER_KEY = /^(F\d+|Browser.*)$/;

/**
 * Keeps the browser behind a window out of sight: its shortcuts, its context menu, its zoom, its habit of opening what
 * is dropped on it. These listeners come last, so the page has had every event first.
 */
export function hideBrowser(): void {
  afterPage('keydown', (event) => isBrowserKey(event) && event.preventDefault());
  afterPage('contextmenu', (event) => event.preventDefault());
  afterPage('wheel', (event) => event.ctrlKey && event.preventDefault());
  for (const type of ['dragover', 'drop'] as const) {
    afterPage(type, (event) => {
      if (event.defaultPrevented || !event.dataTransfer?.types.includes('Files')) return;
      if (event.target instanceof HTMLInputElement && event.target.type === 'file') return;
      event.preventDefault();
      event.dataTransfer.dropEffect = 'none';
    });
  }
}

/** Calls `listener` after the page's own listeners, even if one of them stops the event. */
export function afterPage<Type extends keyof WindowEventMap>(
  type: Type,
  listener: (event: WindowEventMap[Type]) => unknown,
  signal?: AbortSignal,
): void {
  const follow = (event: WindowEventMap[Type]) => {
    const followed = new AbortController();
    // Added now, these are the last on each station of the event.
    for (const station of event.composedPath()) {
      const atStation = (passing: Event) => {
        if (passing !== event || (station !== window && !event.cancelBubble)) return;
        followed.abort();
        listener(event);
      };
      station.addEventListener(type, atStation, { passive: false, signal: followed.signal });
    }
    setTimeout(() => followed.abort());
  };
  addEventListener(type, follow, { capture: true, passive: false, signal });
}

function isBrowserKey({ key, ctrlKey, metaKey, altKey, shiftKey }: KeyboardEvent): boolean {
  // Control with Alt types characters on many keyboards.
  if (ctrlKey && altKey) return false;
  if (ctrlKey || metaKey) return !EDITING_KEY.test(key) || (shiftKey && /^([ac]|Delete)$/i.test(key));
  if (altKey) return !navigator.platform.startsWith('Mac');
  return BROWSER_KEY.test(key) || (shiftKey && key === 'Escape');
}
