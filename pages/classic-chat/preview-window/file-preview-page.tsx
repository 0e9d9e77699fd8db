import { percentDecoded } from '@velmor/shared/percent-decoding';
import { FileQuestionMark } from 'lucide-react';
import { useEffect } from 'react';
import { useLocation } from 'react-router';
import { FilePreview } from '../../conversation/file-preview/file-preview.tsx';
import { useDarkMode } from '../../shell/base/dark-mode.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { useWindowEvent } from '../../shell/base/use-window-event.ts';
import { useSignOut } from '../../shell/host/hub-event.ts';
import { sendToHost } from '../../shell/host/page-bridge.ts';
import { EmptyState } from '../../shell/kit/empty-state.tsx';
import { followLink } from './follow-link.ts';

/** The page of the preview window, which the host opens for one file. */
export function FilePreviewPage() {
  const { t } = useTranslation();
  const theme = useDarkMode() ? 'dark' : 'light';
  const query = new URLSearchParams(useLocation().search || location.search);
  // The host percent-encodes each value before it builds the query.
  const [url, givenName, type] = ['url', 'name', 'type'].map((key) => {
    const value = query.get(key) ?? '';
    return percentDecoded(value) ?? value;
  });
  const name = givenName || 'file';

  useEffect(() => {
    if (url) document.title = name;
  }, [url, name]);

  useWindowEvent('browser:open-url-in-tab', followLink);
  // The next user must not see the file.
  useSignOut(() => sendToHost('window:close'));

  if (!url) return <EmptyState icon={FileQuestionMark} title={t('filePreview.missingUrl')} />;
  return <FilePreview files={[{ url, name, type }]} index={0} theme={theme} />;
}
