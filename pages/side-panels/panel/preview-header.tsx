import { ArrowLeft, Check, Copy } from 'lucide-react';
import { type ReactNode, useEffect, useState } from 'react';
import { OpenWithMenuForPath } from '../../conversation/artifacts/open-with-menu.tsx';
import { useTranslation } from '../../shell/base/translation.ts';
import { IconButton } from '../../shell/kit/icon-button.tsx';

const COPIED_MS = 1500;

interface PreviewHeaderProps {
  title: string;
  /** Without it there is no copy button. */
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
      {path && <CopyPathButton key={path} path={path} />}
      {children}
      <OpenWithMenuForPath compact path={openWithPath} />
    </div>
  );
}

function CopyPathButton({ path }: { path: string }) {
  const { t } = useTranslation();
  const [copied, setCopied] = useState(false);
  useEffect(() => {
    if (!copied) return;
    const timer = setTimeout(() => setCopied(false), COPIED_MS);
    return () => clearTimeout(timer);
  }, [copied]);

  const copy = () =>
    navigator.clipboard.writeText(path).then(
      () => setCopied(true),
      () => setCopied(false),
    );
  return (
    <IconButton size={28} title={t('halden.filesPanel.copyPath')} onClick={() => void copy()}>
      {copied ? <Check size={14} className="text-ok" /> : <Copy size={14} />}
    </IconButton>
  );
}
