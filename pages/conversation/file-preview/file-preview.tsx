import { File as FileIcon, FileWarning } from 'lucide-react';
import { type ReactNode, useEffect, useState } from 'react';
import { localPathOfAddress } from '../../shell/base/local-paths.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { rendererLogger } from '../../shell/host/page-logger.ts';
import { Button } from '../../shell/kit/button.tsx';
import { CenteredSpinner } from '../../shell/kit/centered-spinner.tsx';
import { EmptyState } from '../../shell/kit/empty-state.tsx';
import { openForeignLink } from '../../shell/kit/external-link.tsx';
import { OpenWithMenuForPath } from '../artifacts/open-with-menu.tsx';
import { isShownAsText, readPreview } from './file-readers.ts';
import { type FailureReason, PreviewFailure } from './formats/preview-failure.ts';
import { type PreviewFile, PreviewSource } from './preview-source.ts';

interface FilePreviewProps {
  files: readonly PreviewFile[];
  /** The file that is shown. */
  index: number;
  theme: 'dark' | 'light';
  /** Hides the bar with the file's name. */
  headless?: boolean;
}

/** Shows a file of any kind, or says why it cannot and offers another program. Fills its parent. */
export function FilePreview({ files, index, theme, headless = false }: FilePreviewProps) {
  const file = files[index];
  if (!file) return null;
  return (
    <section aria-label={file.name} style={{ colorScheme: theme }} className="flex h-full min-w-0 flex-col bg-surface">
      {!headless && (
        <header className="flex h-11 shrink-0 items-center gap-2 border-line border-b pr-2 pl-4">
          <FileIcon size={14} className="shrink-0 text-ink-3" />
          <h1 title={file.name} className="flex-1 truncate text-row [text-autospace:no-autospace]">
            {file.name}
          </h1>
          <OpenElsewhere url={file.url} compact />
        </header>
      )}
      <div className="relative min-h-0 flex-1">
        <FileContent key={file.url} {...file} />
      </div>
    </section>
  );
}

function FileContent({ url, name, type, content }: PreviewFile) {
  const [{ view, failure }, setState] = useState<{ view?: ReactNode; failure?: FailureReason }>({});
  useEffect(() => {
    const shown = new AbortController();
    const fail = (error: unknown) => {
      if (shown.signal.aborted) return;
      const reason = error instanceof PreviewFailure ? error.reason : 'damaged';
      if (isError(reason)) rendererLogger.warn('[FilePreview] cannot show', name, error);
      setState({ failure: reason });
      shown.abort();
    };
    const source = new PreviewSource({ url, name, content }, shown.signal, fail);
    // A text stays until its new version has been read, so that the reader does not lose the place.
    if (!isShownAsText(source, type)) setState({});
    readPreview(source, type).then((result) => shown.signal.aborted || setState({ view: result }), fail);
    return () => shown.abort();
  }, [url, name, type, content]);

  if (failure) return <FailureMessage reason={failure} url={url} />;
  return view ?? <CenteredSpinner />;
}

function isError(reason: FailureReason): boolean {
  return reason === 'damaged' || reason === 'unreadable';
}

function FailureMessage({ reason, url }: { reason: FailureReason; url: string }) {
  const { t } = useTranslation();
  const failed = isError(reason);
  return (
    <EmptyState
      icon={failed ? FileWarning : FileIcon}
      failed={failed}
      title={t(`filePreview.${reason}`)}
      description={t(`filePreview.${reason}Hint`)}
    >
      <OpenElsewhere url={url} />
    </EmptyState>
  );
}

function OpenElsewhere({ url, compact }: { url: string; compact?: boolean }) {
  const { t } = useTranslation();
  if (!/^https?:/i.test(url)) return <OpenWithMenuForPath path={localPathOfAddress(url)} compact={compact} />;
  return (
    <Button size={compact ? 'small' : 'normal'} onClick={() => openForeignLink(url)}>
      {t('artifact.openInBrowser')}
    </Button>
  );
}
