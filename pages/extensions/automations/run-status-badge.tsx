import { Badge } from '../../shell/kit/badge.tsx';
import { lastRunStatusText, runStatusBadge } from '../model/cron/run-texts.ts';

const TONES = { success: 'ok', error: 'bad', processing: 'accent', default: 'neutral' } as const;

export function RunStatusBadge({ status }: { status: string }) {
  return (
    <span className="shrink-0">
      <Badge tone={TONES[runStatusBadge(status) ?? 'default']}>{lastRunStatusText(status)}</Badge>
    </span>
  );
}
