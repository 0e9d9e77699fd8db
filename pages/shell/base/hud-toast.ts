const VISIBLE_MS = 2000;

let showing: { toast: HTMLElement; timer: number } | undefined;

/** A short word in the middle of the window. It needs no views, so any code can say it; a new one replaces the last. */
export function showHudToast(text: string, visibleMs = VISIBLE_MS): void {
  if (text === '') return;
  if (showing) {
    window.clearTimeout(showing.timer);
    showing.toast.remove();
  }
  const toast = document.createElement('div');
  toast.className = 'hud-toast';
  toast.role = 'alert';
  toast.textContent = text;
  toast.style.setProperty('--visible-time', `${visibleMs}ms`);
  document.body.append(toast);
  showing = { toast, timer: window.setTimeout(() => toast.remove(), visibleMs) };
}
