/*
 * Holds the English message for a file session that could not be created.
 */
import type { Translated } from '../../translated.ts';
import type { fileSession as zh } from '../../zh/halden/file-session.ts';

export const fileSession: Translated<typeof zh> = {
  createFailed: 'Failed to create file session',
};
