/*
 * English summary texts, at present the one word for citations.
 */
import type { Translated } from '../translated.ts';
import type { summary as zh } from '../zh/summary.ts';

export const summary: Translated<typeof zh> = {
  cite: 'Citations',
};
