/*
 * Supplies the three English texts under `frame`, none taking a value.
 */
import type { Translated } from '../translated.ts';
import type { frame as zh } from '../zh/frame.ts';

export const frame: Translated<typeof zh> = {
  appMode: 'Mode',
  notFound: 'There is no such page',
  pageFailed: 'Something went wrong on this page',
};
