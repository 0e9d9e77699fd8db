import type { PermissionResponse } from '@velmor/shared/agent-server/permission';
import { Square } from 'lucide-react';
import { type MouseEvent, memo, useEffect, useId, useRef, useState } from 'react';
import { cn } from '../../shell/base/class-names.ts';
import { messageOf } from '../../shell/base/error-message.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { rendererLogger } from '../../shell/host/page-logger.ts';
import { Button } from '../../shell/kit/button.tsx';
import { useNoticeTime } from './notice-time.ts';
import { describePermission, type PermissionFacts } from './permission-types.ts';
import { REQUEST_CARD, RequestCaption } from './request-card.tsx';
import { RequestDetail } from './request-detail.tsx';

interface PermissionModalProps extends PermissionFacts {
  open: boolean;
  /** Disables the three answers. */
  busy?: boolean;
  onReply(response: PermissionResponse): Promise<void>;
  /** After a refusal the agent goes on; this ends its run. */
  onStop?(): void;
}

/** The card on which the user allows or refuses what the agent wants to do. It does not block the rest of the page. */
export const PermissionModal = memo(function PermissionModal(props: PermissionModalProps) {
  const { open, title, description, metadata, busy = false, onReply, onStop } = props;
  const { t } = useTranslation();
  const questionId = useId();
  const alwaysId = useId();
  const [replying, setReplying] = useState(false);

  // The card keeps the last request's texts while it fades out.
  const [shown, setShown] = useState<PermissionFacts>({});
  if (open && (shown.metadata !== metadata || shown.title !== title || shown.description !== description)) {
    setShown({ title, description, metadata });
  }
  const { icon, label, question, detail, always } = describePermission(shown, t);
  const requestID = metadata?.id ?? metadata?.requestID;
  const card = useRef<HTMLElement>(null);
  useNoticeTime(card, open && (requestID ?? true));

  useEffect(() => {
    if (open) rendererLogger.info('[PermissionModal] opened', { permission: metadata?.permission, requestID });
  }, [open, metadata, requestID]);

  const reply = async (response: PermissionResponse) => {
    rendererLogger.info('[PermissionModal] reply clicked', { response, requestID });
    setReplying(true);
    try {
      await onReply(response);
      rendererLogger.info('[PermissionModal] reply completed', { response, requestID });
    } catch (error) {
      // The request is still pending, so the card stays and can be answered again.
      rendererLogger.warn('[PermissionModal] reply failed', { response, requestID, error: messageOf(error) });
    } finally {
      setReplying(false);
    }
  };
  // Ignore the second half of a double click: the card may already show the next request, which the user has not read.
  const replyOnClick = (response: PermissionResponse) => (event: MouseEvent) => {
    if (event.detail <= 1) void reply(response);
  };
  const disabled = busy || replying;

  return (
    <section
      ref={card}
      hidden={!open}
      inert={!open}
      tabIndex={-1}
      aria-label={t('permissionModal.title')}
      aria-describedby={questionId}
      aria-live="assertive"
      data-request-card={open ? 'permission' : undefined}
      className={cn(
        REQUEST_CARD,
        'relative z-15 transition-discrete transition-[opacity,translate,display] duration-200 starting:opacity-0 motion-safe:starting:translate-y-4',
        !open && 'opacity-0 motion-safe:translate-y-4',
      )}
    >
      <div className={cn(onStop && 'pr-20')}>
        <RequestCaption icon={icon} className="bg-warn-soft text-warn" text={label} />
      </div>
      <p
        id={questionId}
        className="scrollbar-always max-h-24 select-text overflow-y-auto font-semibold text-ui wrap-anywhere"
      >
        {question}
      </p>
      {detail && <RequestDetail key={detail} text={detail} />}
      <div className="flex flex-wrap items-center gap-2 pt-1">
        <span id={alwaysId} className="text-cap text-ink-2">
          {always}
        </span>
        <div className="ml-auto flex flex-wrap justify-end gap-2">
          <Button look="text" disabled={disabled} onClick={replyOnClick('reject')}>
            {t('permissionModal.reject')}
          </Button>
          <Button look="primary" disabled={disabled} onClick={replyOnClick('once')}>
            {t('permissionModal.allowOnce')}
          </Button>
          <Button
            look="text"
            className="border border-bad text-bad enabled:hover:bg-bad-soft"
            disabled={disabled}
            aria-describedby={alwaysId}
            onClick={replyOnClick('always')}
          >
            {t('permissionModal.allowAlways')}
          </Button>
        </div>
      </div>
      {onStop && (
        // Beside the caption, but after the answers for the Tab key.
        <Button
          look="text"
          size="small"
          className="absolute top-3.5 right-1.5 text-ink-2"
          icon={<Square size={10} className="fill-current" />}
          onClick={({ detail }) => detail <= 1 && onStop()}
        >
          {t('composer.stop')}
        </Button>
      )}
    </section>
  );
});
