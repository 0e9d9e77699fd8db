import { createCipheriv, createDecipheriv, pbkdf2, pbkdf2Sync, randomBytes } from 'node:crypto';
import { homedir, platform, userInfo } from 'node:os';
import { promisify } from 'node:util';
import { fieldsOf } from '@velmor/shared/is-record';
import type { Logger } from '../base/host-logger.ts';
import { KeyValueStore } from './key-value-store.ts';

/** The providers whose keys are always asked about. The store also holds those of the user's endpoints. */
export const keyProviders = [
  'anthropic',
  'openai',
  'google',
  'deepseek',
  'xai',
  'plexa',
  'plexa-cn',
  'custom',
] as const;

export type KeyProvider = (typeof keyProviders)[number];

/** Part of the pass phrase. Another text makes every key that is stored now unreadable. */
const DEFAULT_IDENTITY = 'velmor-work-secrets';
/** Stands for the user's name where the system knows none. Another text has the same effect. */
const NAMELESS_USER = 'nameless';
/** Rounds, bytes and hash. */
const KEY_FORM = [100_000, 32, 'sha256'] as const;
const CIPHER = 'aes-256-gcm';

const deriveKey = promisify(pbkdf2);

/**
 * Keys and credentials, encrypted with a key that only this user on this machine can derive again. A value that cannot
 * be decrypted counts as absent: the user enters it once more.
 */
export class SecureStorage {
  private derived: { salt: string; key: Buffer } | null = null;

  constructor(
    private readonly store: KeyValueStore,
    private readonly passPhrase: string,
    private readonly log: Logger,
  ) {}

  /** Derives the key in the background. Otherwise the first use does it, and blocks the program meanwhile. Never fails. */
  async prepare(): Promise<void> {
    try {
      const salt = this.salt();
      this.derived = { salt, key: await deriveKey(this.passPhrase, Buffer.from(salt, 'base64'), ...KEY_FORM) };
    } catch {
      // The log has not started yet. The first use tries again, and tells its caller.
    }
  }

  setApiKey(provider: string, key: string): void {
    this.write(`apiKey:${provider}`, key);
    this.log.info(`[SecureStorage] Stored API key for ${provider}`);
  }

  getApiKey(provider: string): string | null {
    return this.read(`apiKey:${provider}`);
  }

  /** Returns whether there was one. */
  removeApiKey(provider: string): boolean {
    const removed = this.remove(`apiKey:${provider}`);
    if (removed) this.log.info(`[SecureStorage] Deleted API key for ${provider}`);
    return removed;
  }

  getAllApiKeys(): Record<KeyProvider, string | null> {
    const keys = keyProviders.map((provider) => [provider, this.getApiKey(provider)]);
    return Object.fromEntries(keys);
  }

  hasStoredApiKey(): boolean {
    return keyProviders.some((provider) => this.getApiKey(provider) !== null);
  }

  /** Keeps a record of another module under a name of its choosing. */
  saveSecureObject(name: string, record: object): void {
    this.write(`mcp:${name}`, JSON.stringify(record));
  }

  loadSecureObject(name: string): Record<string, unknown> | null {
    const text = this.read(`mcp:${name}`);
    if (text === null) return null;
    try {
      const record: unknown = JSON.parse(text);
      return typeof record === 'object' ? (record as Record<string, unknown> | null) : null;
    } catch {
      return null;
    }
  }

  deleteSecureObject(name: string): void {
    this.remove(`mcp:${name}`);
  }

  private write(name: string, plainText: string): void {
    const key = this.storeKey();
    this.store.set('values', { ...this.values(), [name]: encrypt(key, plainText) });
  }

  private read(name: string): string | null {
    const stored = this.values()[name];
    return typeof stored === 'string' ? decrypt(this.storeKey(), stored) : null;
  }

  private remove(name: string): boolean {
    const { [name]: removed, ...others } = this.values();
    if (removed === undefined) return false;
    this.store.set('values', others);
    return true;
  }

  private values(): Record<string, unknown> {
    return fieldsOf(this.store.get('values'));
  }

  /** Derived anew only when the salt has changed, which happens when the user deletes the store. */
  private storeKey(): Buffer {
    const salt = this.salt();
    if (this.derived?.salt !== salt) {
      const key = pbkdf2Sync(this.passPhrase, Buffer.from(salt, 'base64'), ...KEY_FORM);
      this.derived = { salt, key };
    }
    return this.derived.key;
  }

  private salt(): string {
    const stored = this.store.get('salt');
    if (typeof stored === 'string') return stored;
    const salt = randomBytes(32).toString('base64');
    this.store.set('salt', salt);
    return salt;
  }
}

export function openSecureStorage(userDataFolder: string, log: Logger, env = process.env): SecureStorage {
  const store = new KeyValueStore(userDataFolder, env.WORK_SECURE_STORE || 'work-secure-storage', log);
  const identity = env.VELMOR_SECURE_IDENTITY || DEFAULT_IDENTITY;
  const passPhrase = [platform(), homedir(), userName(), userDataFolder, identity].join(':');
  return new SecureStorage(store, passPhrase, log);
}

/** In a container, the user's id often has no account. */
function userName(): string {
  try {
    return userInfo().username;
  } catch {
    return NAMELESS_USER;
  }
}

/** "<IV>:<tag>:<cipher text>", each in Base64. */
function encrypt(key: Buffer, plainText: string): string {
  const iv = randomBytes(12);
  const cipher = createCipheriv(CIPHER, key, iv);
  const encrypted = Buffer.concat([cipher.update(plainText, 'utf8'), cipher.final()]);
  return [iv, cipher.getAuthTag(), encrypted].map((field) => field.toString('base64')).join(':');
}

function decrypt(key: Buffer, stored: string): string | null {
  const fields = stored.split(':').map((field) => Buffer.from(field, 'base64'));
  const [iv, tag, encrypted] = fields;
  if (fields.length !== 3 || !iv || !tag || !encrypted) return null;
  try {
    const decipher = createDecipheriv(CIPHER, key, iv, { authTagLength: 16 });
    decipher.setAuthTag(tag);
    return Buffer.concat([decipher.update(encrypted), decipher.final()]).toString('utf8');
  } catch {
    // Another machine, another user, or a damaged text.
    return null;
  }
}
