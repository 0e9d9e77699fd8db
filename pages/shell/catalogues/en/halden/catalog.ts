/*
 * Supplies the two English texts under `halden.catalog`, neither taking a value.
 */
import type { Translated } from '../../translated.ts';
import type { catalog as zh } from '../../zh/halden/catalog.ts';

export const catalog: Translated<typeof zh> = {
  readFailed: 'Failed to read directory',
  loadFailed: 'Failed to load file list',
};
