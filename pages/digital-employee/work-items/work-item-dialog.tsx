import { X } from 'lucide-react';
import type { ReactNode, RefObject } from 'react';
import { cn } from '../../shell/base/class-names.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { Dialog } from '../../shell/kit/dialog.tsx';
import { IconButton } from '../../shell/kit/icon-button.tsx';

interface WorkItemDialogProps {
  heading: string;
  /** Shown below the heading. */
  note: string;
  width: number;
  /** The height in pixels that stays free above and below the content. */
  margin: number;
  hasCloseButton?: boolean;
  /** Absent while the dialog cannot be closed. */
  onDismiss?: () => void;
  contentRef?: RefObject<HTMLDivElement | null>;
  children: ReactNode;
}

/** The frame of the dialogs about one work item. The heading stays while the content scrolls. */
export function WorkItemDialog(props: WorkItemDialogProps) {
  const { heading, note, width, margin, hasCloseButton = false, onDismiss, contentRef, children } = props;
  const { t } = useTranslation();
  return (
    <Dialog bare title={heading} width={width} onDismiss={onDismiss}>
      {/* A title of many lines leaves less height to the content. */}
      <div className="@container flex max-h-[calc(100vh-32px)] flex-col">
        <header className="flex shrink-0 items-start gap-4 px-6 pt-5 pb-4">
          <div className="min-w-0 flex-1 select-text wrap-anywhere">
            <h2 className="text-title">{heading}</h2>
            <p className={cn('text-ink-2', hasCloseButton ? 'text-ui' : 'text-row')}>{note}</p>
          </div>
          {hasCloseButton && (
            <IconButton title={t('halden.digitalEmployeeText.text086')} className="-mt-1 -mr-2" onClick={onDismiss}>
              <X />
            </IconButton>
          )}
        </header>
        <div
          ref={contentRef}
          tabIndex={-1}
          className="overflow-y-auto overflow-x-hidden pb-6 pl-6 outline-none"
          style={{ maxHeight: `calc(100vh - ${margin}px)` }}
        >
          {/* The scroll bar lies in the right margin, so that the content ends where the header does. */}
          <div className="w-[calc(100cqw-48px)]">{children}</div>
        </div>
      </div>
    </Dialog>
  );
}
