/*
 * Draws three bouncing dots beside a translated text, which alone is announced to screen readers.
 */
import { useTranslation } from '../../../shell/base/translation.ts';

const DOTS = [0, 1, 2];
/**
 * Each dot starts this much after the one before, at 0, 0.15 and 0.3 seconds, which makes a wave.
 */
const DELAY_S = 0.15;

/** Shown while the task runs and its next message has not arrived. */
export function ThinkingDots() {
  const { t } = useTranslation();
  return (
    <p role="status" className="flex items-center gap-2 text-ink-3 text-row">
      <span aria-hidden="true" className="flex gap-1">
        {DOTS.map((dot) => (
          <span
            key={dot}
            className="size-1.5 rounded-full bg-ink-3 motion-safe:animate-bounce"
            style={{ animationDelay: `${dot * DELAY_S}s` }}
          />
        ))}
      </span>
      {t('work.thinking')}
    </p>
  );
}
