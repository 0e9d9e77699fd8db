/*
 * Draws one attachment as a card that can be clicked, with an icon, a name, and its type and size.
 * The same card serves files that are still being uploaded and those known from the cloud, so
 * fields that only one kind has are read with fallbacks. Clicks and removal are handed to the
 * parent together with the item.
 */
import { File, FileImage, FileText, X } from 'lucide-react';
import { cn } from '../../shell/base/class-names.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { IconButton } from '../../shell/kit/icon-button.tsx';
import { Spinner } from '../../shell/kit/spinner.tsx';
import { type ChatAttachment, type CloudFileMeta, fileTypeLabel, formatChatFileSize } from '../model/attachment.ts';

/**
 * Keys are lower-case, and the lookup lowers the extension to match.
 */
const ICONS: Record<string, { Icon: typeof File; look: string }> = {
  pdf: { Icon: FileText, look: 'bg-bad-soft text-bad' },
  jpg: { Icon: FileImage, look: 'bg-accent-soft text-accent-ink' },
  jpeg: { Icon: FileImage, look: 'bg-accent-soft text-accent-ink' },
  png: { Icon: FileImage, look: 'bg-ok-soft text-ok' },
};
const OTHER_FILE = { Icon: File, look: 'bg-surface-3 text-ink-2' };

/**
 * Generic, so that a parent with one kind of attachment gets that same kind back in its callbacks.
 */
interface AttachmentFileCardProps<Item> {
  item: Item;
  onFileClick: (item: Item) => void;
  /**
   * Without this callback the card has no remove button.
   */
  onFileRemove?: (item: Item) => void;
  className?: string;
}

/** One attachment, before and after it is sent. */
export function AttachmentFileCard<Item extends ChatAttachment | CloudFileMeta>(props: AttachmentFileCardProps<Item>) {
  const { item, onFileClick, onFileRemove, className } = props;
  const { t } = useTranslation();
  // `Partial`, because cloud metadata may lack these fields. A missing status counts as not
  // uploading.
  const { filePath = '', fileExtension, status }: Partial<ChatAttachment> = item;
  const uploading = status === 0;
  // Splits at both kinds of slash, so `C:\pics\a.png` and `/pics/a.png` both give `a.png`. An
  // empty path gives an empty name, and the original name takes over.
  const name = filePath.split(/[\\/]/).pop() || item.originalName;
  // `PNG` finds the entry for `png`, while an unknown or missing extension gets the neutral icon.
  const { Icon, look } = ICONS[fileExtension?.toLowerCase() ?? ''] ?? OTHER_FILE;
  return (
    <div className={cn('group/card relative min-w-0', className)}>
      <button
        type="button"
        title={name}
        aria-busy={uploading}
        onClick={() => uploading || onFileClick(item)}
        className="flex w-full items-center gap-2.5 rounded-8 border border-line bg-surface p-2 text-left transition-colors hover:bg-surface-2 dark:bg-surface-2 dark:hover:bg-surface-3"
      >
        <span className={cn('grid size-8 shrink-0 place-items-center rounded-6', look)}>
          {uploading ? <Spinner /> : <Icon size={16} />}
        </span>
        <span className="min-w-0 flex-1">
          <span className="block truncate text-row">{name}</span>
          <span className="block truncate text-cap text-ink-3">
            {uploading ? t('tool.uploading') : `${fileTypeLabel(item)} ${formatChatFileSize(item.fileSize)}`}
          </span>
        </span>
      </button>
      {onFileRemove && (
        <IconButton
          size={24}
          title={t('common.remove')}
          onClick={() => onFileRemove(item)}
          className="-top-2 -right-2 absolute size-5 rounded-full border border-line-2 bg-raised opacity-0 transition-opacity focus-visible:opacity-100 enabled:hover:bg-surface-3 group-hover/card:opacity-100"
        >
          <X size={12} />
        </IconButton>
      )}
    </div>
  );
}
