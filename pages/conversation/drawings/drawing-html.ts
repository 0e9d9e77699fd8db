import { drawingIdOf } from '../model/svg-sanitizer.ts';
import { SCOPE_ATTRIBUTE } from '../model/svg-styles.ts';
import './drawings.css';

/**
 * A sanitised drawing as HTML for the page. The inner element is the root of the drawing's style rules. The outer one
 * is beyond their reach and clips whatever the drawing positions elsewhere.
 */
export function drawingHtml(sanitizedSvg: string): string {
  return `<div class="drawing-clip"><div ${SCOPE_ATTRIBUTE}="${drawingIdOf(sanitizedSvg)}">${sanitizedSvg}</div></div>`;
}
