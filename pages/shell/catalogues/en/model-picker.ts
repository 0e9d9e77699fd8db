/*
 * Words the model selector.
 */
import type { Translated } from '../translated.ts';
import type { modelPicker as zh } from '../zh/model-picker.ts';

/**
 * replaced names both models, so the user learns where the next messages go once the previous
 * model is gone.
 */
export const modelPicker: Translated<typeof zh> = {
  manageApiKey: 'Manage API Key',
  noMatch: 'No matching models',
  notConfigured: 'Not configured',
  replaced: 'The model “{{previous}}” is no longer available. Your next messages will go to “{{next}}”.',
  searchPlaceholder: 'Search models...',
  selectModel: 'Select model',
};
