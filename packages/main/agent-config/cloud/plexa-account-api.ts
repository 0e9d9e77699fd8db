/*
 * Passes the pages' requests about the router account on to the cloud and returns its answers
 * unchanged. The only state is the set of keys created through `postPlexaKey`, which `hasCreated`
 * consults. Removing a key and asking for its origin have no action here and are for other code of
 * the main process.
 */
import type { CloudResult } from '@velmor/shared/actions/account';
import type { PlexaKeyRecord } from '@velmor/shared/actions/work';
import type { ActionDispatcher } from '../../core/channel/action-dispatcher.ts';
import type { CloudApi } from './cloud-api.ts';

const ACCOUNT = '/api/v1/account/plexa';

/** The signed-in user's account with the model router. */
export class PlexaAccountApi {
  /**
   * Holds full keys, in memory only, so it starts empty with each program start. Removal goes by
   * id and leaves the entry: it records that a key was created, not that it still works.
   */
  private readonly createdKeys = new Set<string>();

  constructor(private readonly cloudApi: CloudApi) {}

  fetchPlexaBalance(): Promise<CloudResult<{ availableBalance: number }>> {
    return this.cloudApi.get(`${ACCOUNT}/balance`);
  }

  fetchPlexaKeys(): Promise<CloudResult<{ records: PlexaKeyRecord[] }>> {
    return this.cloudApi.get(`${ACCOUNT}/keys`);
  }

  async postPlexaKey({ name }: { name: string }): Promise<CloudResult<{ apiKey: string }>> {
    // Encoded, so that a name such as "a&b" stays one parameter.
    const path = `${ACCOUNT}/keys?name=${encodeURIComponent(name)}`;
    const result: CloudResult<{ apiKey: string }> = await this.cloudApi.post(path);
    // An answer without a key, such as a failure, records nothing.
    if (result.data?.apiKey) this.createdKeys.add(result.data.apiKey);
    return result;
  }

  /** Whether this key was created here since the program started. The account lists it only masked. */
  hasCreated(key: string | null): boolean {
    return key !== null && this.createdKeys.has(key);
  }

  removePlexaKey({ id }: Pick<PlexaKeyRecord, 'id'>): Promise<CloudResult> {
    return this.cloudApi.delete(`${ACCOUNT}/keys?id=${encodeURIComponent(id)}`);
  }

  /** Signs the user in to the router's web site. */
  fetchPlexaSsoToken(params?: Record<string, unknown>): Promise<CloudResult<{ token: string }>> {
    return this.cloudApi.get(`${ACCOUNT}/sso-token`, { params });
  }
}

export function registerPlexaActions(actions: ActionDispatcher, account: PlexaAccountApi): void {
  actions.on('plexa:balance', () => account.fetchPlexaBalance());
  actions.on('plexa:keys', () => account.fetchPlexaKeys());
  actions.on('plexa:create-key', (params) => account.postPlexaKey(params));
  actions.on('plexa:sso-token', (params) => account.fetchPlexaSsoToken(params));
}
