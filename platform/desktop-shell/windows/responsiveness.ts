import type { PageLink } from '../channel/page-link.ts';
import type { Unsubscribe } from '../shell.ts';

/** A page that lets one whole interval pass without an answer counts as hung. */
const PROBE_INTERVAL_MS = 10_000;

/**
 * Reports when a page stops answering, and when it answers again. Waiting for the user in a message box does not count.
 */
export function watchResponsiveness(
  ask: () => Promise<unknown>,
  link: Pick<PageLink, 'hasDocument' | 'isBlocked'>,
  tell: (answers: boolean) => void,
): Unsubscribe {
  let probe: 'answered' | 'waiting' | 'overdue' = 'answered';
  const hearAnswer = () => {
    if (probe === 'overdue' && link.hasDocument()) tell(true);
    probe = 'answered';
  };
  const timer = setInterval(() => {
    if (!link.hasDocument() || link.isBlocked() || probe === 'overdue') return;
    if (probe === 'waiting') {
      probe = 'overdue';
      tell(false);
      return;
    }
    probe = 'waiting';
    ask().then(hearAnswer, hearAnswer);
  }, PROBE_INTERVAL_MS);
  return () => clearInterval(timer);
}
