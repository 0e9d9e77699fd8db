/*
 * Provides texts for content inside rendered Markdown: charts, drawings, pictures and file links,
 * with fileNotFound naming the file that is missing.
 */
import type { Translated } from '../translated.ts';
import type { markdown as zh } from '../zh/markdown.ts';

export const markdown: Translated<typeof zh> = {
  renderingChart: 'Rendering chart…',
  widgetTitle: 'Visual explanation',
  widgetSubtitle: 'Structure diagram',
  widgetArranging: 'Arranging the drawing…',
  widgetZoom: 'Zoom preview',
  widgetDownload: 'Download SVG',
  loadPicture: 'Load picture',
  savingToDownloads: 'Saving to the Downloads folder',
  fileNotFound: 'File not found: {{name}}',
};
