/*
 * Checks the credentials on the way in, stores them as one secure record, and rebuilds the
 * environment variables from that record on request.
 */
import { createHash } from 'node:crypto';
import { fieldsOf } from '@velmor/shared/is-record';
import type { SecureStorage } from '../../core/storage/secure-storage.ts';
import { isFilledLine } from './entry-values.ts';

export type SecureObjects = Pick<SecureStorage, 'saveSecureObject' | 'loadSecureObject' | 'deleteSecureObject'>;

/** The Feishu application's id and secret: kept encrypted, and handed to programs only as environment variables. */
export class FeishuCliCredentials {
  private readonly recordName: string;

  constructor(
    private readonly secrets: SecureObjects,
    configDir: string,
  ) {
    // The name depends on configDir, so each configuration folder has its own record. Changing the
    // derivation would leave stored credentials unfindable.
    this.recordName = `feishu-cli-${createHash('sha256').update(configDir).digest('hex').slice(0, 20)}`;
  }

  saveFeishuCredentials(credentials: unknown): void {
    const { appId, appSecret } = fieldsOf(credentials);
    // "cli_" needs at least one letter or digit after it, and the secret must be a non-blank
    // single line.
    if (typeof appId !== 'string' || !/^cli_[A-Za-z0-9]+$/.test(appId) || !isFilledLine(appSecret)) {
      throw new Error('请填写有效的飞书 App ID 和 App Secret');
    }
    this.secrets.saveSecureObject(this.recordName, { appId, appSecret });
  }

  feishuCredentialEnv(): Record<string, string> {
    const { appId, appSecret } = this.secrets.loadSecureObject(this.recordName) ?? {};
    // A missing or incomplete record yields no variables at all, never just one of the pair.
    if (typeof appId !== 'string' || typeof appSecret !== 'string') return {};
    return { VELMOR_FEISHU_APP_ID: appId, VELMOR_FEISHU_APP_SECRET: appSecret };
  }

  forgetFeishuCredentials(): void {
    this.secrets.deleteSecureObject(this.recordName);
  }
}
