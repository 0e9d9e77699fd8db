/*
 * English names for token kinds and cost; type-only imports load no Chinese texts.
 */
import type { Translated } from '../translated.ts';
import type { tokenBadge as zh } from '../zh/token-badge.ts';

export const tokenBadge: Translated<typeof zh> = {
  reasoning: 'Reasoning',
  cacheRead: 'Cache read',
  cacheWrite: 'Cache write',
  cost: 'Cost',
};
