/*
 * Gives the open platform entry its English title.
 */
import type { Translated } from '../translated.ts';
import type { openPlatform as zh } from '../zh/open-platform.ts';

export const openPlatform: Translated<typeof zh> = {
  title: 'Open Platform',
};
