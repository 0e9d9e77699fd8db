/*
 * Supplies the one English text under `filePreview`, which takes no value.
 */
import type { Translated } from '../translated.ts';
import type { filePreview as zh } from '../zh/file-preview.ts';

export const filePreview: Translated<typeof zh> = {
  missingUrl: 'Missing url parameter',
};
