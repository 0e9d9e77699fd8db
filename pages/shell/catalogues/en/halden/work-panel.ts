/*
 * Labels the side panel, its pages and its tab strip.
 */
import type { Translated } from '../../translated.ts';
import type { workPanel as zh } from '../../zh/halden/work-panel.ts';

/**
 * emptyPage mentions a "+" control, so the text depends on that symbol staying on the button.
 */
export const workPanel: Translated<typeof zh> = {
  title: 'Side panel',
  pages: 'Pages',
  closePage: 'Close {{title}}',
  resize: 'Resize panel',
  addPage: 'Open page',
  emptyPage: 'Click + to open files, browser, or session artifacts',
  scrollTabsLeft: 'Scroll tabs left',
  scrollTabsRight: 'Scroll tabs right',
};
