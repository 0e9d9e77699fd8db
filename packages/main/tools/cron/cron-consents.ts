import type { CronJob } from '@velmor/shared/actions/cron';
import { fieldsOf } from '@velmor/shared/is-record';
import { sha256 } from '../hub/digest.ts';

/** `digest` stands for the state of the job that the user has seen. */
interface Consent {
  id: string;
  digest: string;
  /** The state of which the user has been told that another program has made it. */
  announced?: string;
}

/** An earlier version kept only the job's id. */
type StoredConsent = Consent | string;

export interface ConsentStore {
  /** Nothing for a workspace whose jobs need no consent. */
  get(workspaceId: string): unknown;
  set(workspaceId: string, consents: StoredConsent[]): void;
}

/**
 * Decides which job files may run. One that came with a cloned, copied or moved folder is off until the user switches
 * it on here, and again after Git or another program has changed what it does. Mostly a foreign job names another
 * workspace. But a workspace's id follows from its path, which the author of a repository can guess, so for the folders
 * that the user adds we also keep, outside them, the jobs saved in this program.
 */
export class CronConsents {
  constructor(private readonly store: ConsentStore) {}

  /** From now on the workspace's jobs need consent. One that is added a second time keeps what it had. */
  require(workspaceId: string): void {
    if (!this.consentsIn(workspaceId)) this.store.set(workspaceId, []);
  }

  /** Covers the job as it is now. */
  grant(job: CronJob): void {
    const { workspaceId, id } = job;
    const consents = this.consentsIn(workspaceId);
    if (!consents || consents.some((each) => covers(each, job))) return;
    this.store.set(workspaceId, [...consents.filter((each) => idOf(each) !== id), consentTo(job)]);
  }

  revoke(workspaceId: string, id: string): void {
    const consents = this.consentsIn(workspaceId);
    if (!consents?.some((each) => idOf(each) === id)) return;
    this.store.set(
      workspaceId,
      consents.filter((each) => idOf(each) !== id),
    );
  }

  /** Lets the consents of an earlier version cover their jobs as they are now. */
  complete(workspaceId: string, jobs: CronJob[]): void {
    const consents = this.consentsIn(workspaceId) ?? [];
    const old = jobs.filter(({ id }) => consents.includes(id));
    if (old.length === 0) return;
    const others = consents.filter((each) => !old.some(({ id }) => id === each));
    this.store.set(workspaceId, [...others, ...old.map(consentTo)]);
  }

  /** Whether the user has saved jobs here, also while their folder is away. */
  hasJobs(workspaceId: string): boolean {
    return (this.consentsIn(workspaceId)?.length ?? 0) > 0;
  }

  /** Gives a job file as the workspace of its folder sees it. */
  viewOf(workspaceId: string): (job: CronJob) => CronJob {
    const consents = this.consentsIn(workspaceId);
    const isOwn = (job: CronJob) =>
      job.workspaceId === workspaceId && (!consents || consents.some((each) => covers(each, job)));
    return (job) => (isOwn(job) ? job : { ...job, workspaceId, enabled: false });
  }

  /** Whether a job would run if another program had not changed it. True only once for each change. */
  noteStopped(job: CronJob): boolean {
    const consents = this.consentsIn(job.workspaceId) ?? [];
    const consent = consents.find((each) => idOf(each) === job.id);
    if (!job.enabled || consent === undefined || typeof consent === 'string') return false;
    const { digest: announced } = consentTo(job);
    if (consent.announced === announced || covers(consent, job) || covers(consent, { ...job, enabled: false }))
      return false;
    this.store.set(
      job.workspaceId,
      consents.map((each) => (each === consent ? { ...consent, announced } : each)),
    );
    return true;
  }

  /** Nothing for a workspace that an earlier version or a recovery tool has put on the list. */
  private consentsIn(workspaceId: string): StoredConsent[] | undefined {
    const stored = this.store.get(workspaceId);
    if (stored === undefined) return undefined;
    return Array.isArray(stored) ? stored.filter((each) => typeof idOf(each) === 'string') : [];
  }
}

function consentTo({ id, prompt, cron, validFrom, validUntil, enabled }: CronJob): Consent {
  // A job that the user has switched off needs a consent too before it runs again.
  return { id, digest: sha256(JSON.stringify([prompt, cron, validFrom, validUntil, enabled])) };
}

function covers(consent: StoredConsent, job: CronJob): boolean {
  return typeof consent !== 'string' && consent.id === job.id && consent.digest === consentTo(job).digest;
}

function idOf(consent: StoredConsent): unknown {
  return typeof consent === 'string' ? consent : fieldsOf(consent).id;
}
