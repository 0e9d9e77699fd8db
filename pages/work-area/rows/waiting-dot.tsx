import { useTranslation } from '../../shell/base/translation.ts';
import { questionIn, useHalden, waitsForUser } from '../../shell/state/halden-context.ts';

/** Marks a session in the background that does not go on until the user answers a question or a permission request. */
export function WaitingDot({ sessionId }: { sessionId: string }) {
  const { t } = useTranslation();
  const waiting = useHalden((state) => state.selectedSessionId !== sessionId && waitsForUser(state, sessionId));
  const count = useHalden((state) => questionIn(state, sessionId)?.questions.length);
  if (!waiting) return null;
  const text = count === undefined ? t('halden.automations.waitingForUser') : t('session.questionsPending', { count });
  return (
    <span
      role="img"
      title={text}
      aria-label={text}
      className="relative mx-1.5 size-1.75 shrink-0 rounded-full bg-accent"
    />
  );
}
