import type { PlexaKeyRecord } from '@velmor/shared/actions/work';
import { callHost } from '../../shell/host/page-bridge.ts';
import { loggedAttempt } from './logged-attempt.ts';
import { workSettingsClient } from './work-settings-client.ts';

export const PLEXA_PROVIDER = 'plexa-cn';

export type PlexaApiKey = PlexaKeyRecord;

/** The user's account with the model router. Replies come back unchanged. */
export const plexaAccountClient = {
  balance: (silent = true) => callHost('plexa:balance', {}, { silent }),
  keys: () => callHost('plexa:keys'),
  createKey: (params: { name: string }, silent = false) => callHost('plexa:create-key', params, { silent }),
  deleteKey: (params: Pick<PlexaApiKey, 'id'>, silent = false) => callHost('plexa:delete-key', params, { silent }),
  ssoToken: (params: { name: string }, silent = true) => callHost('plexa:sso-token', params, { silent }),
};

/**
 * The router's credits page with the user signed in, else the root of its site. Undefined if the host has no address.
 */
export async function rechargeUrl(name: string): Promise<string | undefined> {
  const [providers, reply] = await Promise.all([
    loggedAttempt('[RechargeButton] provider list failed:', workSettingsClient.getAvailableProviders()),
    loggedAttempt('[RechargeButton] sign-on failed:', plexaAccountClient.ssoToken({ name })),
  ]);
  // The site's origin is a setting of the host. The pages get it as the router's sign-up link.
  const site = providers?.find(({ id }) => id === PLEXA_PROVIDER)?.signup;
  const token = reply?.code === 0 && reply.data?.token;
  if (!site || !token) return site;
  return `${site}/#/sso?token=${encodeURIComponent(token)}&name=${encodeURIComponent(name)}&redirect=/credits`;
}
