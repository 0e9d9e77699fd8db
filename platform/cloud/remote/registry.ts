import { randomBytes, randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { DocumentFolder } from '../store/document-folder.ts';

const OFFLINE_AFTER_MS = 90_000;

export interface Registration {
  registrationId: string;
  /** With the id, the credential in the relay's address. */
  token: string;
  phone: string;
  workspaceId: string;
  desktopFingerprint: string;
  /** A digest of the session that registered it, to distinguish two computers of one user. */
  signIn: string;
  heardAt: number;
}

type Claim = Pick<Registration, 'phone' | 'workspaceId' | 'desktopFingerprint' | 'signIn'>;

/**
 * Which computer shares which workspace. A workspace's id is a digest of its path, so two computers can come with
 * the same one; a phone names nothing else, so only one of them can hold it.
 */
export class Registry {
  private readonly registrations: DocumentFolder<Registration>;

  constructor(
    data: string,
    private readonly now: () => number = Date.now,
  ) {
    this.registrations = new DocumentFolder(join(data, 'registrations'));
  }

  /** Replaces the workspace's former registration. Gives nothing while another computer is online under its id. */
  register(claim: Claim): Registration | undefined {
    const former = this.ofWorkspace(claim.workspaceId);
    if (former && former.desktopFingerprint !== claim.desktopFingerprint && this.isOnline(former)) return undefined;
    if (former) this.remove(former);
    return this.hear({ ...claim, registrationId: randomUUID(), token: randomBytes(24).toString('hex') });
  }

  /** Notes a sign of life. */
  hear(registration: Omit<Registration, 'heardAt'>): Registration {
    return this.registrations.save(registration.registrationId, { ...registration, heardAt: this.now() });
  }

  remove({ registrationId }: Registration): void {
    this.registrations.delete(registrationId);
  }

  ofWorkspace(workspaceId: string): Registration | undefined {
    return [...this.registrations.all()].find((each) => each.workspaceId === workspaceId);
  }

  ofCredential(registrationId: string, token: string): Registration | undefined {
    const registration = this.registrations.get(registrationId);
    return registration?.token === token ? registration : undefined;
  }

  isOnline({ heardAt }: Registration): boolean {
    return this.now() - heardAt < OFFLINE_AFTER_MS;
  }
}
