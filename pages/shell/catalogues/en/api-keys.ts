/*
 * Supplies the English texts under `apiKeys`, from creating and deleting a key to saving one as
 * the current configuration. Callers insert values by name: `provider` in the text about deleting
 * the configuration, and `count` in the number of keys.
 */
import type { Translated } from '../translated.ts';
import type { apiKeys as zh } from '../zh/api-keys.ts';

/**
 * The Chinese table has the same name as this one, hence the alias `zh`, and it is imported for
 * its type alone, so nothing of it is loaded at run time. `notConfiguredHint` quotes the wording
 * of `saveAsConfig`; change the two together, or the hint names a label that is not there.
 * `keyCount_one` serves a count of 1 only, and `keyCount` serves the rest, 0 included.
 */
export const apiKeys: Translated<typeof zh> = {
  deleteFailed: 'Delete failed',
  configured: 'Configured',
  currentConfig: 'Current Configuration',
  notConfiguredHint: "Not configured yet. Create an API key and click 'Save as Config'",
  createKey: 'Create API Key',
  saveAsConfig: 'Save as Config',
  savedAsConfig: 'Saved as current configuration',
  nameColumn: 'Name',
  keyColumn: 'Key',
  createDateColumn: 'Created',
  deleteCurrentConfig: 'Confirm Delete Current Config',
  deleteCurrentConfigContent:
    'After deletion, the current {{provider}} API Key config will no longer be saved locally. You can use any of your existing keys to reconfigure.',
  currentConfigDeleted: 'Current configuration deleted',
  createFailed: 'Creation failed, please try again later',
  keyName: 'Name',
  keyNamePlaceholder: 'Enter API key name',
  deleteKeyTitle: 'Delete API Key',
  deleteKeyWarning:
    'This API key will be immediately disabled. API requests using this key will be rejected, which may cause any systems still relying on it to break. Once deleted, you will not be able to view or modify this API key.',
  saveConfigFailed: 'Failed to save configuration, please try again',
  saveConfigFailedShort: 'Failed to save configuration',
  saveConfigHint: 'Copy and store this key securely before saving it as the current configuration.',
  copyKeyHint:
    "Please save this API key in a secure and accessible location. For security reasons, you won't be able to view it again through the API keys management page. If you lose this key, you'll need to create a new one.",
  plexaDesc:
    'Plexa is an AI model routing service providing unified access to GLM, DeepSeek, MiniMax, and other models.',
  statusColumn: 'Status',
  disabled: 'Disabled',
  enabled: 'Active',
  providerKeys: 'Platform API Keys',
  keyCount: '{{count}} keys',
  keyCount_one: '{{count}} key',
};
