import { fieldsOf } from '@velmor/shared/is-record';
import type { MarkdownIt } from 'markdown-it';
import { i18n } from '../../shell/base/translation.ts';
import { sanitizeSvg } from './svg-sanitizer.ts';

const MAX_TITLE_LENGTH = 80;
const MAX_LOADING_MESSAGES = 5;
const MAX_LOADING_MESSAGE_LENGTH = 100;
const MAX_ERROR_LENGTH = 300;

const WIDGET_FENCE_OPENER = /(?:```|~~~)[ \t]*(?:visual[_-])?widget\b/i;

/** The record as the agent writes it. Nothing in it is trusted. */
type VisualWidgetSpec = Partial<
  Record<'format' | 'content' | 'title' | 'loadingMessages' | 'status' | 'error', unknown>
>;

export interface VisualWidget {
  title: string;
  /** Sanitised markup, to be shown through `drawingHtml`. */
  svg: string;
  loadingMessages: string[];
  status: 'streaming' | 'error' | 'ready';
  error: string | undefined;
}

/** Reads the body of a widget fence, or a "visual_widget" message part. */
export function parseVisualWidget(value: unknown): VisualWidget | null {
  const spec: VisualWidgetSpec = fieldsOf(typeof value === 'string' ? readBody(value) : value);
  if (spec.format && spec.format !== 'svg') return null;
  const svg = typeof spec.content === 'string' ? sanitizeSvg(spec.content) : null;
  if (svg === null) return null;
  const messages: unknown[] = Array.isArray(spec.loadingMessages) ? spec.loadingMessages : [];
  return {
    title: cleaned(spec.title, MAX_TITLE_LENGTH) ?? i18n.t('markdown.widgetTitle'),
    svg,
    loadingMessages: messages
      .flatMap((message) => cleaned(message, MAX_LOADING_MESSAGE_LENGTH) ?? [])
      .slice(0, MAX_LOADING_MESSAGES),
    status: spec.status === 'streaming' || spec.status === 'error' ? spec.status : 'ready',
    error: cleaned(spec.error, MAX_ERROR_LENGTH),
  };
}

/** The first word of a fence's info string, in lower case. */
export function fenceLanguage(info: string): string {
  return info.trim().split(/\s/, 1)[0]?.toLowerCase() ?? '';
}

export function isVisualWidgetFence(word: string): boolean {
  return word === 'visual_widget' || word === 'visual-widget' || word === 'widget';
}

let fenceParser: MarkdownIt | undefined;

/** Whether all widgets of a message can be drawn. Asynchronous, because the parser is loaded only when there is one. */
export async function classifyVisualWidgetMessage(text: string): Promise<'absent' | 'valid' | 'invalid'> {
  if (!WIDGET_FENCE_OPENER.test(text)) return 'absent';
  fenceParser ??= new (await import('markdown-it')).default({ html: false });
  const fences = fenceParser
    .parse(text, {})
    .filter(({ type, info }) => type === 'fence' && isVisualWidgetFence(fenceLanguage(info)));
  if (fences.length === 0) return 'absent';
  return fences.every(({ content }) => parseVisualWidget(content)) ? 'valid' : 'invalid';
}

function readBody(body: string): unknown {
  if (!body.trimStart().startsWith('{')) return parseJson(body) ?? { content: body };
  return parseJson(body) ?? parseJson(escapeRawBreaks(body));
}

/** Models write real line breaks and tabs into JSON strings. */
function escapeRawBreaks(json: string): string {
  return json.replace(/"[^"\\]*(?:\\[\s\S][^"\\]*)*"?/g, (literal) =>
    literal.replace(/[\n\r\t]/g, (character) => JSON.stringify(character).slice(1, -1)),
  );
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

function cleaned(value: unknown, limit: number): string | undefined {
  if (typeof value !== 'string') return undefined;
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is replaced
  const text = value.replace(/[\u0000-\u001f\u007f]/g, ' ').trim();
  return text.slice(0, limit) || undefined;
}
