/*
 * Shows a success toast for two seconds and adds the style rule for its class on first use, with a
 * fixed element id that prevents duplicates.
 */
import { toast } from '../../../shell/kit/toast.ts';

const STYLE_ID = 'mcp-toast-style';
const SECONDS = 2;

/** The short, narrow toast that confirms a saved entry. */
export function showSavedToast(text: string): void {
  installToastStyle();
  toast.success(text, SECONDS, 'mcp-toast');
}

function installToastStyle(): void {
  if (document.getElementById(STYLE_ID)) return;
  const style = document.createElement('style');
  style.id = STYLE_ID;
  style.textContent = '.mcp-toast { max-width: 320px; }';
  document.head.append(style);
}
