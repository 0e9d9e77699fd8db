import type { Translated } from '../translated.ts';
import type { markdown as zh } from '../zh/markdown.ts';

export const markdown: Translated<typeof zh> = {
  renderingChart: 'Rendering chart…',
};
