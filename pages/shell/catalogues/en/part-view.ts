/*
 * Labels the parts of an agent's reply, such as thoughts, errors and drawings.
 */
import type { Translated } from '../translated.ts';
import type { partView as zh } from '../zh/part-view.ts';

/**
 * expandError and collapseError are two states of one toggle, as are viewSource and hideSource.
 */
export const partView: Translated<typeof zh> = {
  thinking: 'Thinking...',
  thought: 'Thought process',
  expandError: 'Show details',
  collapseError: 'Hide details',
  openKeySettings: 'Manage API keys and balance',
  copyError: 'Copy error',
  widgetFailed: 'This drawing cannot be shown',
  viewRawContent: 'View raw content',
  widgetGenerating: 'Generating',
  viewSource: 'View source',
  hideSource: 'Hide source',
  copySvg: 'Copy SVG',
  closePreview: 'Close preview',
};
