import { showHudToast } from '../../shell/base/hud-toast.ts';
import { i18n } from '../../shell/base/translation.ts';

/**
 * Hands generated content to the browser's download, which shows nothing itself in the program's windows. The page is not
 * told whether the file could be written.
 */
export function saveBlob(blob: Blob, filename: string): void {
  const link = document.createElement('a');
  link.href = URL.createObjectURL(blob);
  link.download = filename;
  link.click();
  URL.revokeObjectURL(link.href);
  showHudToast(i18n.t('markdown.savingToDownloads'));
}
