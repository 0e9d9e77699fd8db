/*
 * Shows the file that the file context currently holds as its preview, with a title and a close
 * button. The outer panel only decides about space and stays mounted, so its width can be
 * animated. The inner part exists only while the preview is shown, and takes name, address and
 * closing from the context.
 */
import { X } from 'lucide-react';
import { FilePreview } from '../../conversation/file-preview/file-preview.tsx';
import { cn } from '../../shell/base/class-names.ts';
import { useDarkMode } from '../../shell/base/dark-mode.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { CenteredSpinner } from '../../shell/kit/centered-spinner.tsx';
import { useEscape } from '../../shell/kit/escape.ts';
import { IconButton } from '../../shell/kit/icon-button.tsx';
import { useLayout } from '../../shell/state/layout-state.tsx';
import { useFileContext } from './file-provider.tsx';

/** Shows an attachment beside the conversation, or on top of it in a narrow window. */
export function AttachmentPreviewPanel({ showPreview }: { showPreview: boolean }) {
  // A small screen gets an overlay that is hidden when closed. Otherwise the width changes between
  // half and nothing, and the content is unmounted at once while the panel still shrinks.
  const { smallScreen } = useLayout();
  return (
    <div
      className={cn(
        'shrink-0 overflow-hidden transition-[width] duration-250 ease-soft motion-reduce:transition-none',
        smallScreen ? 'absolute inset-0 z-10 bg-surface' : showPreview ? 'w-1/2' : 'w-0',
        smallScreen && !showPreview && 'hidden',
      )}
    >
      {showPreview && <OpenPreview />}
    </div>
  );
}

/**
 * Mounted only while the preview is open, so Escape is handled here only during that time.
 */
function OpenPreview() {
  const { t } = useTranslation();
  const { imageName, imageUrl, handlePreviewClose } = useFileContext();
  const { smallScreen } = useLayout();
  const theme = useDarkMode() ? 'dark' : 'light';
  // On a small screen the panel lies over the whole area, which `coversPage` passes on.
  useEscape(true, handlePreviewClose, { coversPage: smallScreen });
  // An empty address means that the download still runs, so the spinner stands in for the file.
  return (
    <section aria-label={imageName} className="flex h-full flex-col border-line border-t border-l">
      <header className="flex h-11 shrink-0 items-center gap-2 border-line border-b pr-2 pl-4">
        <h2 title={imageName} className="flex-1 truncate text-row">
          {imageName}
        </h2>
        <IconButton size={28} title={t('common.close')} onClick={handlePreviewClose}>
          <X />
        </IconButton>
      </header>
      <div className="min-h-0 flex-1">
        {imageUrl ? (
          <FilePreview headless files={[{ url: imageUrl, name: imageName }]} index={0} theme={theme} />
        ) : (
          <CenteredSpinner />
        )}
      </div>
    </section>
  );
}
