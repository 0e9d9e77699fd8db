/*
 * Labels a diagram and its actions; timedOut is apart from renderFailed because a simpler diagram
 * can help there.
 */
import type { Translated } from '../translated.ts';
import type { mermaid as zh } from '../zh/mermaid.ts';

export const mermaid: Translated<typeof zh> = {
  title: 'Flow diagram',
  interactionHint: 'Drag or zoom to explore',
  renderFailed: '⚠️ Diagram render failed',
  timedOut: 'The diagram took too long to draw. Ask for a simpler one, or for several small ones.',
  viewSource: 'View source',
  copySource: 'Copy source',
  download: 'Download',
};
