import { ArrowLeft } from 'lucide-react';
import type { ReactNode } from 'react';
import { OpenWithMenuForPath } from '../../conversation/artifacts/open-with-menu.tsx';
import { CopyButton } from '../../conversation/parts/copy-button.tsx';
import { useTranslation } from '../../shell/base/translation.ts';
import { IconButton } from '../../shell/kit/icon-button.tsx';

interface PreviewHeaderProps {
  title: string;
  /** Without this there is no copy button. */
  path: string | null;
  /** "" for a file that is not on this machine. */
  openWithPath: string;
  onBack(): void;
  /** Further buttons. */
  children?: ReactNode;
}

/** The bar above a previewed file. */
export function PreviewHeader({ title, path, openWithPath, onBack, children }: PreviewHeaderProps) {
  const { t } = useTranslation();
  return (
    <div className="flex h-10 shrink-0 items-center gap-0.5 border-line border-b px-2">
      <IconButton size={28} title={t('halden.filesPanel.back')} onClick={onBack}>
        <ArrowLeft size={14} />
      </IconButton>
      {/* Right to left, so that a long path loses its beginning and keeps the file's name. */}
      <code title={title} dir="rtl" className="min-w-0 flex-1 select-text truncate text-left text-cap text-ink-2">
        <bdi dir="ltr">{title}</bdi>
      </code>
      {path && <CopyButton size={28} text={path} title={t('halden.filesPanel.copyPath')} />}
      {children}
      <OpenWithMenuForPath compact path={openWithPath} />
    </div>
  );
}
