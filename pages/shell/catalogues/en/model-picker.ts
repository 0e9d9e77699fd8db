import type { Translated } from '../translated.ts';
import type { modelPicker as zh } from '../zh/model-picker.ts';

export const modelPicker: Translated<typeof zh> = {
  manageApiKey: 'Manage API Key',
  noMatch: 'No matching models',
  notConfigured: 'Not configured',
  searchPlaceholder: 'Search models...',
  selectModel: 'Select model',
};
