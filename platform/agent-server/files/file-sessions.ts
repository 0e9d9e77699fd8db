/*
 * Keeps time-limited leases in memory, each tying an id to one workspace. Renewing a lease and
 * asking for its workspace go through the same check, which treats an expired entry like an
 * unknown one.
 */
import { newId } from '../identifiers.ts';
import { Refusal } from '../refusal.ts';

const DEFAULT_LIFETIME_SECONDS = 1800;

interface FileSession {
  workspaceID: string;
  ttlSeconds: number;
  renewed: number;
}

/** A page's leave to read the files of one workspace, for as long as it keeps renewing it. */
export class FileSessions {
  private readonly sessions = new Map<string, FileSession>();

  open(workspaceID: string, ttlSeconds = DEFAULT_LIFETIME_SECONDS): string {
    // Sessions that ran out without being closed are removed here, or the map would keep them.
    for (const [id, session] of this.sessions) if (hasExpired(session)) this.sessions.delete(id);
    const id = newId('fs');
    this.sessions.set(id, { workspaceID, ttlSeconds, renewed: Date.now() });
    return id;
  }

  renew(id: string, ttlSeconds?: number): void {
    const session = this.living(id);
    session.ttlSeconds = ttlSeconds ?? session.ttlSeconds;
    session.renewed = Date.now();
  }

  workspaceOf(id: string): string {
    return this.living(id).workspaceID;
  }

  close(id: string): void {
    this.sessions.delete(id);
  }

  private living(id: string): FileSession {
    const session = this.sessions.get(id);
    if (!session || hasExpired(session)) throw new Refusal('file_session_not_found', 'The file session has expired');
    return session;
  }
}

function hasExpired({ renewed, ttlSeconds }: FileSession): boolean {
  // With 1800 seconds, a session renewed at 0 ms has expired at exactly 1,800,000 ms.
  return Date.now() >= renewed + ttlSeconds * 1000;
}
