/*
 * Shows one file out of a list, with an optional bar above it. FileContent passes the file to
 * readPreview as a PreviewSource and keeps the resulting element, or the reason for a failure, in
 * its state. Each reading has an abort signal, which ends it when the file changes, the component
 * goes away or the reading fails. A failure replaces the view with a message and a way to open the
 * file elsewhere.
 */
import { File as FileIcon, FileWarning } from 'lucide-react';
import { Fragment, type ReactElement, useEffect, useState } from 'react';
import { localPathOfAddress } from '../../shell/base/local-paths.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { rendererLogger } from '../../shell/host/page-logger.ts';
import { Button } from '../../shell/kit/button.tsx';
import { CenteredSpinner } from '../../shell/kit/centered-spinner.tsx';
import { EmptyState } from '../../shell/kit/empty-state.tsx';
import { openForeignLink } from '../../shell/kit/external-link.tsx';
import { OpenWithMenuForPath } from '../artifacts/open-with-menu.tsx';
import { readPreview } from './file-readers.ts';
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
  // An index outside the list, or an empty list, shows nothing.
  const file = files[index];
  if (!file) return null;
  // The content is keyed by address: another file starts with fresh state, while a new version of
  // the same file keeps it and only runs the effect again.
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

/**
 * With neither a view nor a failure, the spinner shows. A failure takes precedence over a view.
 */
interface ShownContent {
  view?: ReactElement;
  /**
   * The version that the view was read from, which may lag behind the current one while a new
   * reading runs.
   */
  viewVersion?: string;
  failure?: FailureReason;
}

function FileContent({ url, name, type, content, version }: PreviewFile) {
  const [{ view, viewVersion, failure }, setState] = useState<ShownContent>({});
  useEffect(() => {
    const shown = new AbortController();
    // Also handed to the PreviewSource, so a failure can be reported after the view has appeared,
    // and then replaces it. Only the first one counts, because it aborts the signal that is
    // checked here.
    const fail = (error: unknown) => {
      if (shown.signal.aborted) return;
      // Any error without a reason of its own counts as a damaged file.
      const reason = error instanceof PreviewFailure ? error.reason : 'damaged';
      if (isError(reason)) rendererLogger.warn('[FilePreview] cannot show', name, error);
      setState({ failure: reason });
      shown.abort();
    };
    // A view with a key stays, and takes the changed file in place: whoever reads it keeps the place.
    setState((shownBefore) => (shownBefore.view?.key ? shownBefore : {}));
    // A result that arrives after the abort is dropped, so a slow reading cannot overwrite a newer
    // one.
    readPreview(new PreviewSource({ url, name, content, version }, shown.signal, fail), type).then(
      (result) => shown.signal.aborted || setState({ view: result, viewVersion: version }),
      fail,
    );
    return () => shown.abort();
  }, [url, name, type, content, version]);

  if (failure) return <FailureMessage reason={failure} url={url} />;
  // A view with its own key stays mounted across versions. One without a key is mounted anew when
  // its version changes, say from "1" to "2".
  return view ? <Fragment key={view.key ?? viewVersion}>{view}</Fragment> : <CenteredSpinner />;
}

/**
 * Decides both what is logged as a warning and what is displayed as an error. The other reasons
 * get the neutral icon.
 */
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
  // Web addresses match in any case, such as "HTTPS:", and open as links. Every other address is
  // treated as that of a local file.
  if (!/^https?:/i.test(url)) return <OpenWithMenuForPath path={localPathOfAddress(url)} compact={compact} />;
  return (
    <Button size={compact ? 'small' : 'normal'} onClick={() => openForeignLink(url)}>
      {t('artifact.openInBrowser')}
    </Button>
  );
}
