import { showHudToast } from '../../../shell/base/hud-toast.ts';
import { i18n } from '../../../shell/base/translation.ts';

const STORAGE_KEY = 'board-library';

/** The shapes that the user has collected, for all boards. The canvas checks them when it takes them in. */
export function storedLibrary(): unknown[] {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(STORAGE_KEY) ?? '[]');
    return Array.isArray(stored) ? stored : [];
  } catch {
    return [];
  }
}

export function storeLibrary(items: readonly unknown[]): void {
  try {
    localStorage.setItem(STORAGE_KEY, JSON.stringify(items));
  } catch {
    showHudToast(i18n.t('halden.board.libraryFull'));
  }
}
