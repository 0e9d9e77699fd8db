/*
 * Words the setup of model providers: saving and deleting API keys, refreshing the model list and
 * choosing the provider in use.
 */
import type { Translated } from '../translated.ts';
import type { providerAuth as zh } from '../zh/provider-auth.ts';

/**
 * switchTo reports a completed change, "Switched to …", in spite of its key, so it suits a notice
 * after success rather than a button. deleteConfirmContent names the provider whose key would go.
 */
export const providerAuth: Translated<typeof zh> = {
  apiKeySaved: 'API Key saved',
  configure: 'Configure',
  configured: 'Configured',
  current: 'Current',
  defaultModelOptional: 'Default model (optional)',
  deleteApiKey: 'Delete API Key',
  deleteConfirmContent: 'Are you sure you want to delete the API Key for "{{name}}"?',
  deleteFailed: 'Delete failed',
  deleted: 'Deleted',
  goSignup: 'Go to signup',
  inUse: 'In use',
  loadFailed: 'Failed to load',
  modelProviders: 'Model providers',
  modelsRefreshed: 'Refreshed {{count}} models',
  noProviders: 'No providers',
  refresh: 'Refresh',
  refreshFailed: 'Refresh failed',
  refreshModels: 'Refresh models',
  saveFailed: 'Save failed',
  saveNote: 'Will be available in model selector after saving',
  selectModel: 'Select model',
  signup: 'Sign up',
  switchFailed: 'Switch failed',
  switchTo: 'Switched to {{name}}',
};
