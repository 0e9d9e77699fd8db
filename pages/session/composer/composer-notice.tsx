/*
 * Shows a message above the composer, as information or as an error, and keeps the state of
 * messages that go by themselves. The hook returns the current notice and a function to set it;
 * its caller renders the notice, so the component knows nothing of the timing.
 */
import { Info, TriangleAlert, X } from 'lucide-react';
import { useCallback, useEffect, useState } from 'react';
import { cn } from '../../shell/base/class-names.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { IconButton } from '../../shell/kit/icon-button.tsx';

export interface Notice {
  type?: 'info' | 'error';
  text: string;
}

/**
 * Errors get the role `alert`, which screen readers announce at once, and others the politer
 * `status`. Without `onDismiss` there is no close button.
 */
export function ComposerNotice({ type = 'info', text, onDismiss }: Notice & { onDismiss?(): void }) {
  const { t } = useTranslation();
  const failed = type === 'error';
  const Icon = failed ? TriangleAlert : Info;
  return (
    <div
      role={failed ? 'alert' : 'status'}
      className={cn(
        'relative z-10 mb-2 flex animate-fade-in items-start gap-2 rounded-8 border py-1.25 pr-1.5 pl-3 text-row',
        failed ? 'border-bad-line bg-bad-soft' : 'border-accent-line bg-accent-soft',
      )}
    >
      <Icon size={14} className={cn('mt-1.25 shrink-0', failed ? 'text-bad' : 'text-accent-ink')} />
      <p className="wrap-anywhere my-0.5 max-h-30 flex-1 select-text overflow-y-auto whitespace-pre-wrap">{text}</p>
      {onDismiss && (
        <IconButton size={24} title={t('common.close')} onClick={onDismiss}>
          <X size={14} />
        </IconButton>
      )}
    </div>
  );
}

/** A notice that disappears after a while. Showing one restarts its time, and null hides it. */
export function useTimedNotice(type: Notice['type'], durationMs: number) {
  const [notice, setNotice] = useState<Notice | null>(null);
  // Depends on the notice object, which is new at each call of `show`. Even the same text
  // therefore clears the old timer and starts a full period.
  useEffect(() => {
    if (!notice) return;
    const timer = setTimeout(() => setNotice(null), durationMs);
    return () => clearTimeout(timer);
  }, [notice, durationMs]);
  const show = useCallback((text: string | null) => setNotice(text === null ? null : { type, text }), [type]);
  return [notice, show] as const;
}
