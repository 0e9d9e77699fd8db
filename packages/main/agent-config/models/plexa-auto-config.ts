import type { PlexaKeyRecord } from '@velmor/shared/actions/work';
import type { Logger } from '../../core/base/host-logger.ts';
import type { AppSettings } from '../../core/storage/app-settings.ts';
import type { KeyValueStore } from '../../core/storage/key-value-store.ts';
import type { SecureStorage } from '../../core/storage/secure-storage.ts';
import type { PlexaAccountApi } from '../cloud/plexa-account-api.ts';
import type { ModelProviders } from './model-providers.ts';
import { PLEXA_PROVIDER } from './plexa-models.ts';

export interface PlexaAutoConfigNeeds {
  /** The store named by `provisionStoreName`. */
  flags: KeyValueStore;
  secrets: Pick<
    SecureStorage,
    'getApiKey' | 'setApiKey' | 'removeApiKey' | 'saveSecureObject' | 'loadSecureObject' | 'deleteSecureObject'
  >;
  settings: Pick<AppSettings, 'loadSelectedModel' | 'saveSelectedModel'>;
  providers: Pick<ModelProviders, 'isConfigured' | 'isModelSupported' | 'getDefaultModel' | 'listModelProviders'>;
  account: Pick<PlexaAccountApi, 'fetchPlexaKeys' | 'hasCreated'>;
  /** The phone number of the user who is signed in now. */
  currentPhone(): string | null;
  log: Logger;
}

export const provisionStoreName = (packaged: boolean) => (packaged ? 'auto-provision' : 'auto-provision-dev');

const USER_MODIFIED = 'plexaCnUserModified';
const AUTO_PROVISIONED = 'plexaCnAutoProvisioned';
const DEFAULT_MODEL_SET = 'plexaCnDefaultModelSet';
/** The phone number of the account that the stored key belongs to. */
const ACCOUNT_PHONE = 'plexaCnAccountPhone';
/**
 * Repeats in the key's own store whose account the key belongs to. Without it, a key whose flags are lost would pass for
 * one entered by hand, and serve the next user. One entered by hand has no such record, unless the user has just created
 * it here.
 */
const KEY_OWNER = 'plexa-cn-key-owner';

const FIRST_RETRY_MS = 10_000;
const MAX_RETRY_MS = 300_000;

/** Gives a user who has just signed in a router key and a model, and remembers that it was not the user who did. */
export class PlexaAutoConfig {
  private retryDelayMs = FIRST_RETRY_MS;
  private retryTimer: NodeJS.Timeout | undefined;
  private lateKeyListener: () => void = () => {};

  constructor(private readonly needs: PlexaAutoConfigNeeds) {}

  /** Sets what is called when a key was stored by a retry, of which no caller of `autoProvisionPlexaKey` learns. */
  onLateKey(listener: () => void): void {
    this.lateKeyListener = listener;
  }

  /** Returns whether a key was stored. Never rejects. When the key service fails, it is asked again later. */
  autoProvisionPlexaKey(): Promise<boolean> {
    this.retryDelayMs = FIRST_RETRY_MS;
    return this.attempt();
  }

  private async attempt(): Promise<boolean> {
    clearTimeout(this.retryTimer);
    this.note('=== autoProvisionPlexaKey started ===');
    try {
      return await this.provision();
    } catch (error) {
      this.needs.log.error('[PlexaAutoConfig] ✗ Unexpected error:', error);
      return false;
    } finally {
      this.note('=== autoProvisionPlexaKey finished ===');
    }
  }

  /** Selects the router's default model unless the selected one can answer. Returns whether it did. */
  ensurePlexaDefaultModel(): boolean {
    const { settings, providers, flags, log } = this.needs;
    const selected = settings.loadSelectedModel();
    this.note(`check default model: alreadySet=${this.isSet(DEFAULT_MODEL_SET)}`);
    if (selected) {
      const exists = selected.provider !== PLEXA_PROVIDER || providers.isModelSupported(selected);
      if (exists && providers.isConfigured(selected.provider)) return false;
      this.note(`selected model is not usable, repairing: ${selected.model}`);
    }
    const picked = providers.getDefaultModel();
    if (!picked) {
      log.warn('[PlexaAutoConfig] no cn models available, skip default model selection');
      return false;
    }
    const { provider, model, displayName } = picked;
    const listed = providers.listModelProviders().flatMap(({ models }) => models);
    const recommended = listed.some(({ id, isRecommended }) => id === model && isRecommended);
    const key = model.slice(provider.length + 1);
    this.note(`pickDefaultModel: recommended=${recommended}, selected="${key}" (${displayName})`);
    settings.saveSelectedModel(picked);
    flags.set(DEFAULT_MODEL_SET, true);
    this.note(`default model set to: ${provider}/${model} (${displayName})`);
    return true;
  }

  /** Call it when the user has stored a key. One that was created here still belongs to the user's account. */
  markPlexaKeyUserModified(): void {
    const { flags, secrets, account, currentPhone } = this.needs;
    const phone = account.hasCreated(secrets.getApiKey(PLEXA_PROVIDER)) ? currentPhone() : null;
    flags.update({ [USER_MODIFIED]: true, [AUTO_PROVISIONED]: false, [ACCOUNT_PHONE]: phone ?? undefined });
    if (phone) secrets.saveSecureObject(KEY_OWNER, { phone });
    else secrets.deleteSecureObject(KEY_OWNER);
    this.note('User manually modified plexa-cn key, auto-config disabled');
  }

  resetPlexaAutoConfigFlags(): void {
    this.needs.flags.update({
      [USER_MODIFIED]: false,
      [DEFAULT_MODEL_SET]: false,
      [AUTO_PROVISIONED]: false,
      [ACCOUNT_PHONE]: undefined,
    });
    this.needs.secrets.deleteSecureObject(KEY_OWNER);
    this.note(`Reset ${USER_MODIFIED} + ${DEFAULT_MODEL_SET} + ${AUTO_PROVISIONED} flags`);
  }

  isPlexaKeyUserModified(): boolean {
    return this.isSet(USER_MODIFIED);
  }

  isPlexaKeyAutoProvisioned(): boolean {
    return this.isSet(AUTO_PROVISIONED) || this.needs.secrets.loadSecureObject(KEY_OWNER) !== null;
  }

  private async provision(): Promise<boolean> {
    const { secrets, currentPhone } = this.needs;
    const phone = currentPhone();
    if (!phone) return this.skip('nobody is signed in');
    this.removeKeyOfAnotherAccount(phone);

    const userModified = this.isPlexaKeyUserModified();
    const hasKey = () => secrets.getApiKey(PLEXA_PROVIDER) !== null;
    this.note(`Step 1 - check userModified: ${userModified}`);
    this.note(`Step 2 - check local key: exists=${hasKey()}`);
    if (hasKey()) {
      this.note('plexa-cn key already exists locally; checking default model');
      this.ensurePlexaDefaultModel();
      return false;
    }
    if (userModified) return this.skip('user has manually modified plexa-cn key');

    const records = await this.fetchRecords();
    if (currentPhone() !== phone || hasKey()) return this.skip('the account or its key changed meanwhile');
    if (!records) {
      this.retryLater();
      return this.skip('the key service has failed');
    }
    if (records.length === 0) return this.skip('no plexa keys returned from backend');
    const record = this.pickUsableKey(records);
    return record ? this.store(record, phone) : this.skip('no usable (non-masked) plexa key found');
  }

  /** Removes the key that another user has left, so that this one does not work at that account's expense. */
  private removeKeyOfAnotherAccount(phone: string): void {
    const { flags, secrets } = this.needs;
    const owner = flags.get(ACCOUNT_PHONE) ?? secrets.loadSecureObject(KEY_OWNER)?.phone;
    if (!owner && (this.isPlexaKeyUserModified() || !this.isPlexaKeyAutoProvisioned())) return;
    if (owner === phone) {
      // Earlier versions stored only the flags.
      if (!secrets.loadSecureObject(KEY_OWNER)) secrets.saveSecureObject(KEY_OWNER, { phone });
      return;
    }
    secrets.removeApiKey(PLEXA_PROVIDER);
    this.resetPlexaAutoConfigFlags();
    this.note('Removed the plexa-cn key of another account');
  }

  private retryLater(): void {
    clearTimeout(this.retryTimer);
    this.retryTimer = setTimeout(() => {
      void this.attempt().then((stored) => stored && this.lateKeyListener());
    }, this.retryDelayMs).unref();
    this.retryDelayMs = Math.min(this.retryDelayMs * 2, MAX_RETRY_MS);
  }

  /** Null when the service has failed. */
  private async fetchRecords(): Promise<PlexaKeyRecord[] | null> {
    this.note('Step 3 - fetching plexa keys from backend...');
    const { code, msg, data } = await this.needs.account.fetchPlexaKeys();
    const records = Array.isArray(data?.records) ? data.records : [];
    this.note(`Step 3 - fetchPlexaKeys response: code=${code} msg="${msg}" recordsCount=${records.length}`);
    return code === 0 ? records : null;
  }

  private pickUsableKey(records: PlexaKeyRecord[]): PlexaKeyRecord | null {
    this.note('Step 4 - picking usable key...');
    for (const record of records) {
      const { id, name, disabled } = record;
      const key = typeof record.apiKey === 'string' ? record.apiKey : '';
      const masked = key.includes('****');
      this.note(
        `pickUsableKey: key id=${id} name="${name}" disabled=${disabled} apiKeyLen=${key.length} masked=${masked}`,
      );
      if (disabled || !key || masked) continue;
      this.note(`pickUsableKey: selected key id=${id}`);
      return record;
    }
    this.note('pickUsableKey: no usable key found');
    return null;
  }

  private store({ id, apiKey }: PlexaKeyRecord, phone: string): boolean {
    const { flags, secrets, log } = this.needs;
    const key = apiKey.trim();
    this.note(`Step 5 - writing key to secureStorage: keyId=${id} keyLen=${key.length}`);
    if (!key) {
      log.warn('[PlexaAutoConfig] Skip: selected key is empty after trim');
      return false;
    }
    // The flags first: a key without them would pass for one entered by hand, and outlast the sign-out.
    flags.update({ [AUTO_PROVISIONED]: true, [ACCOUNT_PHONE]: phone });
    secrets.saveSecureObject(KEY_OWNER, { phone });
    secrets.setApiKey(PLEXA_PROVIDER, key);
    this.note(`✓ Success: plexa-cn key auto-configured (key id: ${id})`);
    this.ensurePlexaDefaultModel();
    return true;
  }

  private isSet(flag: string): boolean {
    return this.needs.flags.get(flag) === true;
  }

  private skip(reason: string): false {
    this.note(`Skip: ${reason}`);
    return false;
  }

  private note(text: string): void {
    this.needs.log.info(`[PlexaAutoConfig] ${text}`);
  }
}
