/*
 * Supplies the English text for a failed connection, typed against its Chinese counterpart.
 */
import type { Translated } from '../../translated.ts';
import type { connection as zh } from '../../zh/halden/connection.ts';

export const connection: Translated<typeof zh> = {
  failed: 'Connection failed',
};
