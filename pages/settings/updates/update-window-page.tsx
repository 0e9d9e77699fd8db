/*
 * Draws whatever update status the host last sent. The hook subscribes to the host's channel and
 * keeps the latest message as state, `contentOf` turns it into icon, texts and button, and the
 * page lays these out, with a progress bar during a download. The only messages that go back are
 * the one that says the window is ready and the one that asks to close it.
 */
import type { DownloadProgress, UpdateStatus } from '@velmor/shared/update-status';
import { Check, CircleAlert, Download, X } from 'lucide-react';
import { type ReactNode, useEffect, useState } from 'react';
import { cn } from '../../shell/base/class-names.ts';
import { type Translate, useTranslation } from '../../shell/base/translation.ts';
import { Button } from '../../shell/kit/button.tsx';
import { IconButton } from '../../shell/kit/icon-button.tsx';
import { Spinner } from '../../shell/kit/spinner.tsx';
import { formatByteSize } from '../model/updater-byte-size.ts';
import './update-window.css';

interface Content {
  icon: ReactNode;
  badge: string;
  title: string;
  text: string;
  /**
   * The main button is left out when this is missing. The close icon in the corner stays in every
   * state.
   */
  button?: string;
}

/**
 * Serves the corner icon and the main button alike, whatever the button's text says. Without
 * `rawChannels` a click does nothing.
 */
const close = () => window.rawChannels?.send('update-window-close');

/** The small update window. It only mirrors the host's status: closing it stops nothing. */
export function UpdateWindowPage() {
  const { t } = useTranslation();
  const status = useUpdateStatus();
  const { icon, badge, title, text, button } = contentOf(status, t);

  return (
    <main className="drag relative flex h-full animate-fade-in flex-col items-center justify-center border border-line-2 p-5">
      <div className="no-drag absolute top-2 right-2">
        <IconButton title={t('common.close')} onClick={close}>
          <X />
        </IconButton>
      </div>
      <div className={cn('flex size-12 shrink-0 items-center justify-center rounded-full', badge)}>{icon}</div>
      <h1 className="mt-3 text-page" aria-live="polite">
        {title}
      </h1>
      <p
        className={cn(
          'wrap-anywhere mt-1 max-w-full overflow-y-auto text-balance text-center text-ink-3 text-row',
          status.type === 'error' && 'no-drag select-text',
        )}
      >
        {text}
      </p>
      {status.type === 'downloading' && status.progress && <ProgressBlock label={title} {...status.progress} />}
      {button && (
        <Button
          look={status.type === 'downloading' ? 'plain' : 'primary'}
          className="no-drag mt-4 w-full max-w-70"
          onClick={close}
        >
          {button}
        </Button>
      )}
    </main>
  );
}

/**
 * Starts as `checking`, so the window shows a spinner until the first message arrives. Each
 * message replaces the whole status and is not merged into the last one, so fields of an earlier
 * state cannot linger.
 */
function useUpdateStatus(): UpdateStatus {
  const [status, setStatus] = useState<UpdateStatus>({
    type: 'checking',
    version: null,
    currentVersion: '',
    error: null,
  });
  useEffect(() => {
    // Only the host sends on this channel, and it is held to the same type.
    const stop = window.rawChannels?.on('update-status', (sent) => setStatus(sent as UpdateStatus));
    // Sent after the listener is in place. In the other order, a status sent in answer to this
    // message could arrive with nobody listening.
    window.rawChannels?.send('update-window-ready');
    // The subscription's own return value is the effect's cleanup. Without `rawChannels` it is
    // `undefined`, which React accepts as no cleanup.
    return stop;
  }, []);
  return status;
}

function contentOf({ type, currentVersion, error, progress }: UpdateStatus, t: Translate): Content {
  // Shared by `checking` and the default case, which thus differ only in badge, text and button.
  const waiting = { icon: <Spinner size={22} className="text-ink-2" />, title: t('update.update') };
  const button = t('update.confirm');
  switch (type) {
    case 'checking':
      return { ...waiting, badge: 'update-badge-pulse bg-surface-3', text: t('update.checking'), button };
    case 'not-available':
      return {
        icon: <Check size={22} />,
        badge: 'bg-ok-soft text-ok',
        title: t('update.latest'),
        text: `v${currentVersion}`,
        button,
      };
    // A download may have no progress yet. The text is then a general message, and the page leaves
    // out the progress bar as well.
    case 'downloading':
      return {
        icon: <Download size={22} />,
        badge: 'bg-accent-soft text-accent-ink',
        title: t('update.downloadingUpdate'),
        text: progress
          ? `${formatByteSize(progress.transferred)} / ${formatByteSize(progress.total)}`
          : t('update.downloadingMsg'),
        button: t('update.backgroundDownload'),
      };
    // An empty or missing error text falls back to the title, so the paragraph is never blank. The
    // page makes this text selectable so that it can be copied.
    case 'error': {
      const title = t('update.downloadFailed');
      return { icon: <CircleAlert size={22} />, badge: 'bg-bad-soft text-bad', title, text: error || title, button };
    }
    // Any other status shows a bare spinner without text or main button.
    default:
      return { ...waiting, badge: 'bg-surface-3', text: '' };
  }
}

/**
 * The bar and its accessible value use the exact percentage, while the label is rounded to one
 * decimal: 42.37 fills 42.37% of the width and reads "42.4%".
 */
function ProgressBlock({ label, percent, bytesPerSecond }: DownloadProgress & { label: string }) {
  return (
    <div className="mt-3 w-full max-w-70">
      <div
        role="progressbar"
        aria-label={label}
        aria-valuenow={percent}
        className="h-1 overflow-hidden rounded-full bg-surface-3"
      >
        <div
          className="h-full rounded-full bg-accent transition-[width] duration-300 ease-out"
          style={{ width: `${percent}%` }}
        />
      </div>
      <div className="mt-1.5 flex justify-between text-cap text-ink-3 tabular-nums">
        <span>{percent.toFixed(1)}%</span>
        <span>{formatByteSize(bytesPerSecond)}/s</span>
      </div>
    </div>
  );
}
