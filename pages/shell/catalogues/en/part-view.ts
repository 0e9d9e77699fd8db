import type { Translated } from '../translated.ts';
import type { partView as zh } from '../zh/part-view.ts';

export const partView: Translated<typeof zh> = {
  thinking: 'Thinking...',
  thought: 'Thought process',
  expandError: 'Show details',
  collapseError: 'Hide details',
  copyError: 'Copy error',
};
