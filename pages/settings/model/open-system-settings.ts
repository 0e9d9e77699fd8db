import { dispatchWindowEvent } from '../../shell/base/window-events.ts';

/** "general" is the profile, "developer" the API keys, "support" the version, and "account" the feedback form. */
export type AccountSettingsTab = 'general' | 'system' | 'developer' | 'support' | 'account';

/** Opens the account settings from anywhere in the page. */
export function openSystemSettings(tab: AccountSettingsTab = 'general'): void {
  dispatchWindowEvent('velmor:open-system-settings', { tab });
}
