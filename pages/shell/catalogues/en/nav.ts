/*
 * Names the navigation entries; the short mode labels have keys of their own.
 */
import type { Translated } from '../translated.ts';
import type { nav as zh } from '../zh/nav.ts';

export const nav: Translated<typeof zh> = {
  chat: 'Chat',
  chatModeShort: 'Chat',
  workMode: 'Work',
  workModeShort: 'Work',
  about: 'About',
};
