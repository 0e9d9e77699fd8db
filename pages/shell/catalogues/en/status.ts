/*
 * English texts for two states, a connection being made and finished work.
 */
import type { Translated } from '../translated.ts';
import type { status as zh } from '../zh/status.ts';

export const status: Translated<typeof zh> = {
  connecting: 'Connecting...',
  completed: 'Completed',
};
