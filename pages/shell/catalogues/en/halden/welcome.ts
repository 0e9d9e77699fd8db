/*
 * Gives the welcome screen its subtitle and the badge and subtitle for science.
 */
import type { Translated } from '../../translated.ts';
import type { welcome as zh } from '../../zh/halden/welcome.ts';

export const welcome: Translated<typeof zh> = {
  subtitle: 'Velmor, Your Work Partner',
  scienceBadge: 'Open Science · New',
  scienceSubtitle: 'Make every discovery traceable',
};
