/*
 * Supplies the two English texts under `developer`, neither of which takes a value.
 */
import type { Translated } from '../translated.ts';
import type { developer as zh } from '../zh/developer.ts';

export const developer: Translated<typeof zh> = {
  title: 'API Platform',
  description: 'Manage your API keys to access different AI service providers',
};
