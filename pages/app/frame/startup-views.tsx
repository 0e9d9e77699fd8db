/*
 * Draws what is seen while the service is not ready: a spinner with a status text and optional
 * changing tips, or a failure with a retry button. Texts and the retry come in through props; the
 * only state kept here is which tip is shown.
 */
import { CircleX } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useTranslation } from '../../shell/base/translation.ts';
import { Button } from '../../shell/kit/button.tsx';
import { EmptyState } from '../../shell/kit/empty-state.tsx';
import { Spinner } from '../../shell/kit/spinner.tsx';

const TIP_INTERVAL_MS = 3500;

export function StartupLoading({ text, tips = [] }: { text: string; tips?: readonly string[] }) {
  return (
    <div className="flex h-full flex-col items-center justify-center p-6 text-center">
      <Spinner size={32} />
      <p role="status" className="mt-4 font-medium text-ink-2">
        {text}
      </p>
      {/* Keeps its height without a tip, so that the spinner stays put. */}
      <div className="mt-1 h-10 text-ink-3 text-row">{tips.length > 0 && <RotatingTip tips={tips} />}</div>
    </div>
  );
}

export function ServiceStartError({ message, onRetry }: { message: string; onRetry: () => void }) {
  const { t } = useTranslation();
  return (
    <EmptyState failed icon={CircleX} title={t('halden.serviceStartFailed')} description={message}>
      <Button size="small" onClick={onRetry}>
        {t('common.retry')}
      </Button>
    </EmptyState>
  );
}

/**
 * Needs at least one tip, since a count of 0 would make the next index NaN. StartupLoading checks
 * this before it renders the component.
 */
function RotatingTip({ tips }: { tips: readonly string[] }) {
  const count = tips.length;
  const [index, setIndex] = useState(() => Math.floor(Math.random() * count));
  // With 3 tips and index 2, the next is (2 + 1) % 3 = 0. The index is also the paragraph's key,
  // so a new tip is a new element and its starting styles play again.
  useEffect(() => {
    const timer = setInterval(() => setIndex((shown) => (shown + 1) % count), TIP_INTERVAL_MS);
    return () => clearInterval(timer);
  }, [count]);
  return (
    <p key={index} className="starting:opacity-0 transition duration-250 motion-safe:starting:translate-y-2">
      {tips[index]}
    </p>
  );
}
