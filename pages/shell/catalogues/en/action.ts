/*
 * Supplies the English text behind the key `action.rename`.
 */
import type { Translated } from '../translated.ts';
import type { action as zh } from '../zh/action.ts';

export const action: Translated<typeof zh> = {
  rename: 'Rename',
};
