import { useMemo } from 'react';
import { useHalden, waitsForUser } from '../../shell/state/halden-context.ts';
import { useActivity } from '../activity/activity-context.ts';
import { listSections } from '../model/list-sections.ts';
import type { SessionSummary } from '../model/session-summary.ts';
import { StatusLight } from './status-light.tsx';

/**
 * The most urgent state among the top-level sessions and the forks of a list that is hidden. The run of a scheduled job
 * counts only while it waits for the user.
 */
export function AggregateLight({ sessions, className }: { sessions: SessionSummary[]; className?: string }) {
  const { ids, runs } = useMemo(() => {
    const { topLevel, scheduled } = listSections(sessions);
    const forks = sessions.filter(({ isFork }) => isFork);
    return {
      ids: new Set([...topLevel, ...forks].map(({ id }) => id)),
      runs: scheduled.flatMap((job) => job.sessions),
    };
  }, [sessions]);
  const runWaits = useHalden((state) => runs.some(({ id }) => waitsForUser(state, id)));
  const light = useActivity(({ sessionStatusById }) => {
    const lights = [...sessionStatusById].filter(([id]) => ids.has(id)).map(([, each]) => each);
    return runWaits || lights.includes('running') ? 'running' : (lights.find((each) => each === 'failed') ?? lights[0]);
  });
  return light && <StatusLight light={light} className={className} />;
}
