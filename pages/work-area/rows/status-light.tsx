/*
 * Draws a session state as a small coloured dot. The state picks the look and also a translated
 * label, since colour alone tells a screen reader nothing.
 */
import { cn } from '../../shell/base/class-names.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import type { SessionLight } from '../model/activity-store.ts';

/**
 * Each state needs a key here and a text under sidebar. The pulse respects the system setting for
 * reduced motion.
 */
const LOOKS = {
  running: 'bg-dot-run ring-3 ring-dot-run/22 motion-safe:animate-pulse',
  unread: 'bg-dot-ok',
  failed: 'bg-bad',
};

export function StatusLight({ light, className }: { light: SessionLight; className?: string }) {
  const { t } = useTranslation();
  return (
    <span
      role="img"
      aria-label={t(`sidebar.${light}`)}
      className={cn('size-1.75 shrink-0 rounded-full', LOOKS[light], className)}
    />
  );
}
