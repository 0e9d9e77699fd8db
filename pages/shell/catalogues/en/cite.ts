/*
 * Supplies the two English texts under `cite`, neither taking a value.
 */
import type { Translated } from '../translated.ts';
import type { cite as zh } from '../zh/cite.ts';

export const cite: Translated<typeof zh> = {
  unknownRef: 'Unknown reference',
  noCiteData: 'No citation data',
};
