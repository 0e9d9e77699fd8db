/*
 * Prompts in English for the new title of a session.
 */
import type { Translated } from '../translated.ts';
import type { renameSession as zh } from '../zh/rename-session.ts';

export const renameSession: Translated<typeof zh> = {
  placeholder: 'Enter new session title',
};
