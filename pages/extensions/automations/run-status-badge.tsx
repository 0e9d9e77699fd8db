import { useTranslation } from '../../shell/base/translation.ts';
import { Badge } from '../../shell/kit/badge.tsx';
import { useHalden, waitsForUser } from '../../shell/state/halden-context.ts';
import { lastRunStatusText, runStatusBadge } from '../model/cron/run-texts.ts';

const TONES = { success: 'ok', error: 'bad', processing: 'accent', default: 'neutral' } as const;

/**
 * The status of a run. One whose agent has asked the user something does not go on by itself, so the badge says that, also
 * after the time limit, when the run counts as failed.
 */
export function RunStatusBadge({ status, sessionId = '' }: { status: string; sessionId?: string }) {
  const { t } = useTranslation();
  const waiting = useHalden((state) => waitsForUser(state, sessionId));
  return (
    <span className="shrink-0">
      {waiting && status !== 'succeeded' ? (
        <Badge tone="warn">{t('halden.automations.waitingForUser')}</Badge>
      ) : (
        <Badge tone={TONES[runStatusBadge(status) ?? 'default']}>{lastRunStatusText(status)}</Badge>
      )}
    </span>
  );
}
