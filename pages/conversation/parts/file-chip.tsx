/*
 * Draws a file or folder as a small chip with a thumbnail or an icon and its name. It is a button,
 * or a plain span with the same content when not interactive. A click goes to `onClick` alone if
 * there is one, and otherwise to `openFile`, which chooses the way of opening.
 */
import { DIRECTORY_MIME } from '@velmor/shared/attachment-marker';
import { FileText, Folder } from 'lucide-react';
import { type MouseEvent, useState } from 'react';
import { cn } from '../../shell/base/class-names.ts';
import { localPathOfAddress } from '../../shell/base/local-paths.ts';
import { isImageFile } from '../model/file-addresses.ts';
import { CHIP } from './chip-look.ts';
import { type FileClickHandler, openFile } from './open-file.ts';
import { useThumbnail } from './use-thumbnail.ts';

interface FileChipProps {
  url: string;
  filename?: string;
  mime?: string;
  /** Replaces every other way of opening. */
  onClick?: () => void;
  onFileClick?: FileClickHandler;
  className?: string;
  interactive?: boolean;
}

export function FileChip({ url, filename, mime, onClick, onFileClick, className, interactive = true }: FileChipProps) {
  const isFolder = mime === DIRECTORY_MIME;
  const isImage = isImageFile(mime, url);
  // An empty file name counts as missing. An image is then called "image", and anything else shows
  // its address.
  const name = filename || (isImage ? 'image' : url);
  const Icon = isFolder ? Folder : FileText;
  // Remembers which address failed instead of a plain flag, so a chip that is given another `url`
  // tries its thumbnail without a reset.
  const [brokenUrl, setBrokenUrl] = useState('');
  const thumbnail = useThumbnail(url, mime);

  const attributes = { title: localPathOfAddress(url) || name, 'data-reference-kind': isFolder ? 'directory' : 'file' };
  const content = (
    <>
      {isImage && thumbnail && url !== brokenUrl ? (
        <img
          alt=""
          src={thumbnail}
          className="size-3.5 shrink-0 rounded-[2px] object-cover"
          onError={() => setBrokenUrl(url)}
        />
      ) : (
        <Icon size={14} className="shrink-0 text-ink-2" />
      )}
      <span className="truncate">{name}</span>
    </>
  );

  if (!interactive) {
    return (
      <span {...attributes} className={cn(CHIP, className)}>
        {content}
      </span>
    );
  }
  const open = (event: MouseEvent) => {
    // Returns before `preventDefault`, so the event keeps its default action here, and the handler
    // gets no arguments.
    if (onClick) return onClick();
    event.preventDefault();
    void openFile({ url, filename, mime, name }, onFileClick);
  };
  return (
    <button
      type="button"
      {...attributes}
      className={cn(CHIP, 'cursor-pointer transition-colors hover:bg-surface-3', className)}
      onClick={open}
    >
      {content}
    </button>
  );
}
