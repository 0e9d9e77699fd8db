import { decodeText } from '@velmor/shared/text-encoding';
import { useTranslation } from '../../../shell/base/translation.ts';
import { highlightedCode } from '../../markdown/rules/code-highlight.ts';
import { escapeHtml } from '../../model/card-html.ts';
import { PreviewFailure } from '../formats/preview-failure.ts';
import { PreviewNotice } from '../parts/preview-notice.tsx';
import type { PreviewSource } from '../preview-source.ts';
import '../../markdown/cards.css';
import './text-reader.css';

const MAX_SHOWN_BYTES = 1024 * 1024;
const MAX_SHOWN_LINES = 50_000;
/** Only the blocks in view are laid out. */
const LINES_PER_BLOCK = 200;
const LINE_HEIGHT_PX = 20;
/** The browser needs minutes for the layout of one long line in which Chinese and Latin text alternate. */
const LINE_PIECE_CHARS = 4000;

export async function read(source: PreviewSource) {
  const { bytes, complete } = await source.head(MAX_SHOWN_BYTES);
  const text = decodeText(bytes, complete).replace(/\r\n?/g, '\n').replace(/\n$/, '');
  if (text.includes('\0')) throw new PreviewFailure('unsupported');
  const lines = linesOf((await highlighted(text, source.extension)) || escapeHtml(text));
  const shown = lines.slice(0, MAX_SHOWN_LINES);
  return <TextView key="text" lines={shown} complete={complete && lines.length <= MAX_SHOWN_LINES} />;
}

async function highlighted(text: string, extension: string): Promise<string> {
  const settings = { growing: false, pendingLoads: new Set<Promise<void>>() };
  // The first call of a page only starts to load the highlighter.
  const html = highlightedCode(extension, text, settings);
  await Promise.all(settings.pendingLoads);
  return html || highlightedCode(extension, text, settings);
}

/** Splits highlighted HTML into lines. A span over several lines is closed and opened again at each break. */
function linesOf(html: string): string[] {
  const open: string[] = [];
  return html.split('\n').map((line) => {
    const reopened = open.join('');
    for (const [tag] of line.matchAll(/<[^>]+>/g)) {
      if (tag === '</span>') open.pop();
      else open.push(tag);
    }
    return inPieces(reopened + line + '</span>'.repeat(open.length));
  });
}

/** Divides a long line into boxes, of which only those in view are laid out. Copied text has no breaks between them. */
function inPieces(line: string): string {
  if (line.length <= LINE_PIECE_CHARS) return line;
  const pieces: string[] = [];
  const open: string[] = [];
  let piece = '';
  let length = 0;
  const finish = () => {
    pieces.push(`<span class="text-preview-piece">${piece}${'</span>'.repeat(open.length)}</span>`);
    piece = open.join('');
    length = 0;
  };
  for (const [token] of line.matchAll(/<[^>]+>|&[^;]+;|[^<&]{1,500}/gu)) {
    piece += token;
    if (token === '</span>') open.pop();
    else if (token.startsWith('<')) open.push(token);
    else length += token.startsWith('&') ? 1 : token.length;
    if (length >= LINE_PIECE_CHARS) finish();
  }
  if (length > 0) finish();
  return pieces.join('');
}

function TextView({ lines, complete }: { lines: string[]; complete: boolean }) {
  const { t } = useTranslation();
  const starts = Array.from({ length: Math.ceil(lines.length / LINES_PER_BLOCK) }, (_, at) => at * LINES_PER_BLOCK);
  return (
    <div className="flex h-full flex-col">
      <pre className="text-preview" style={{ lineHeight: `${LINE_HEIGHT_PX}px` }}>
        {starts.map((start) => {
          const block = lines.slice(start, start + LINES_PER_BLOCK);
          const html = block.map((line, at) => `<div data-line="${start + at + 1}">${line}</div>`).join('');
          return (
            <div
              key={start}
              style={{
                containIntrinsicHeight: `auto ${block.length * LINE_HEIGHT_PX}px`,
                paddingLeft: `${String(lines.length).length + 4}ch`,
              }}
              // biome-ignore lint/security/noDangerouslySetInnerHtml: the text is escaped, by the highlighter or above.
              dangerouslySetInnerHTML={{ __html: html }}
            />
          );
        })}
      </pre>
      {!complete && <PreviewNotice>{t('filePreview.onlyStart')}</PreviewNotice>}
    </div>
  );
}
