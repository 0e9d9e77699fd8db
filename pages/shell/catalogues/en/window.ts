/*
 * English names for the window controls; `restore` is the counterpart of `maximize`.
 */
import type { Translated } from '../translated.ts';
import type { window as zh } from '../zh/window.ts';

export const window: Translated<typeof zh> = {
  minimize: 'Minimize',
  maximize: 'Maximize',
  restore: 'Restore',
  close: 'Close',
};
