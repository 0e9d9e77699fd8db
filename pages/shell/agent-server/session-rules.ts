import { fieldsOf } from '@velmor/shared/is-record';

/** Rules for single sessions: the title, who started it, and the last change. */
export interface SessionFacts {
  title?: string | null;
  /** "cron" for the runs of a scheduled job. */
  source?: string | null;
  /** Set for sessions that another session started. */
  parentID?: string | null;
  isFork?: boolean;
  time?: { created?: number; updated?: number } | null;
}

/** The scheduler puts this before a job's name when it opens a session for a run. */
export const SCHEDULED_RUN_PREFIX = '定时: ';

/** A date alone may well be part of a name ("Plan - 2025-06-01"); only a full time stamp is not. */
const TIME_STAMP = /^\d{4}-\d\d-\d\d[T ]\d\d:\d\d(?::\d\d(?:\.\d+)?)?\s*(?:Z|[+-]\d\d:?\d\d)?$/;

const LEADING_COMMAND = /^\s*\/[a-z\d][\w.-]*(?:\s+|$)/i;

/** What a view shows as a session's title. The agent server's own titles say no more than when the session began. */
export function displaySessionTitle(title: string | null | undefined, fallback = 'New Session'): string {
  const text = title?.trim() ?? '';
  const end = text.lastIndexOf(' - ');
  const stamped = end >= 0 && TIME_STAMP.test(text.slice(end + 3).trim());
  return (stamped ? '' : stripLeadingSlashCommand(text)) || fallback;
}

export function stripLeadingSlashCommand(text: string): string {
  return text.replace(LEADING_COMMAND, '').trim();
}

/**
 * The title does not count: the user may give a conversation one that begins like a run's. The fork of a run is no run
 * either.
 */
export function isCronSession(session: SessionFacts): boolean {
  return session.source === 'cron' && !session.isFork;
}

/** A session that the user began: neither a scheduled run nor the work of another session. */
export function isRootUserSession(session: SessionFacts): boolean {
  return !session.parentID?.trim() && !isCronSession(session);
}

export function sessionUpdatedAt(session: SessionFacts): number {
  return session.time?.updated ?? session.time?.created ?? 0;
}

/** The agent server refuses a read like this while a workspace is still starting. */
export function isRetriableSessionReadError(error: unknown): boolean {
  const { status, code, message } = fieldsOf(error);
  if (status === 500 || status === 502) return true;
  return (
    status === 400 &&
    code === 'invalid_query' &&
    typeof message === 'string' &&
    message.includes('Zarn rejected the session read request')
  );
}
