/*
 * Draws a widget part as a framed SVG with a title, tools and a source view, or as a failure box
 * with the raw content when the part cannot be read as a widget. The parsed widget supplies the
 * drawing on the page and for zoom and download, while the untouched content is used for the
 * source view and for copying. Both views share one state for whether the source is open.
 */
import { Download, Maximize2 } from 'lucide-react';
import { useMemo, useState } from 'react';
import type { VisualWidgetPart as WidgetPart } from '../../session/model/runtime/message-model.ts';
import { cn } from '../../shell/base/class-names.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { IconButton } from '../../shell/kit/icon-button.tsx';
import { Spinner } from '../../shell/kit/spinner.tsx';
import { drawingHtml } from '../drawings/drawing-html.ts';
import { downloadSvgFile, SvgZoomOverlay } from '../drawings/svg-actions.ts';
import { parseVisualWidget, type VisualWidget } from '../model/visual-widget.ts';
import { CopyButton } from './copy-button.tsx';
import { Chevron } from './disclosure.tsx';
import { LongText } from './long-text.tsx';

/** A drawing that the agent sent as a separate message part. */
export function VisualWidgetPart({ part }: { part: WidgetPart }) {
  const { t } = useTranslation();
  // Tied to the part, so opening or closing the source does not parse the drawing again.
  const widget = useMemo(() => parseVisualWidget(part), [part]);
  const [sourceOpen, setSourceOpen] = useState(false);
  // The content is not sure to be a string, and the text view and copy button both need one.
  const source = typeof part.content === 'string' ? part.content : '';
  // Spread onto the toggle button of either view, so both report and change the same state.
  const sourceToggle = { 'aria-expanded': sourceOpen, onClick: () => setSourceOpen(!sourceOpen) };

  if (!widget) {
    return (
      <div className="rounded-8 border border-bad-line bg-bad-soft px-3 py-2 text-row">
        <p>{t('partView.widgetFailed')}</p>
        <button type="button" {...sourceToggle} className="flex h-6 items-center gap-1 rounded-4 text-cap text-ink-2">
          <Chevron open={sourceOpen} className="size-3" />
          {t('partView.viewRawContent')}
        </button>
        {sourceOpen && <LongText text={source} className="max-h-48 overflow-auto text-ink-2" />}
      </div>
    );
  }

  // Either the part or the parsed widget can report streaming. The drawing stays visible
  // meanwhile, with a pulse, a spinner and another subtitle.
  const streaming = part.status === 'streaming' || widget.status === 'streaming';
  return (
    <section aria-label={widget.title} className="group/widget overflow-hidden rounded-12 border border-line">
      <header className="flex items-center gap-2 border-line border-b bg-surface-2 py-2 pr-2 pl-3">
        <div className="min-w-0 flex-1">
          <p className="truncate font-semibold text-row">{part.title || widget.title}</p>
          <p className="text-cap text-ink-3">{t(streaming ? 'markdown.widgetArranging' : 'markdown.widgetTitle')}</p>
        </div>
        {streaming && (
          <span role="img" aria-label={t('partView.widgetGenerating')}>
            <Spinner size={14} />
          </span>
        )}
        <SvgViewer widget={widget} source={source} />
      </header>
      <div className={cn('overflow-x-auto p-3', streaming && 'animate-pulse')}>
        {/* biome-ignore lint/security/noDangerouslySetInnerHtml: the widget reader has sanitised the drawing */}
        <div className="mx-auto max-w-215" dangerouslySetInnerHTML={{ __html: drawingHtml(widget.svg) }} />
      </div>
      <footer className="flex items-center gap-3 border-line border-t py-1 pr-1.5 pl-3 text-cap text-ink-3">
        <span className="flex-1 truncate">{widget.loadingMessages[0] ?? t('markdown.widgetSubtitle')}</span>
        <button type="button" {...sourceToggle} className="h-6 rounded-6 px-1.5 text-ink-2 hover:bg-hover">
          {t(sourceOpen ? 'partView.hideSource' : 'partView.viewSource')}
        </button>
      </footer>
      {sourceOpen && <LongText text={source} className="max-h-56 overflow-auto border-line border-t bg-code p-3" />}
    </section>
  );
}

/**
 * The buttons are hidden by opacity alone, so they can still take keyboard focus, and focus inside
 * the widget reveals them as hovering does. Zoom and download get the parsed drawing, copying gets
 * the source as it was sent.
 */
function SvgViewer({ widget: { svg }, source }: { widget: VisualWidget; source: string }) {
  const { t } = useTranslation();
  return (
    <div className="flex gap-0.5 opacity-0 transition-opacity group-focus-within/widget:opacity-100 group-hover/widget:opacity-100">
      <IconButton
        size={24}
        title={t('markdown.widgetZoom')}
        onClick={() => showWidgetZoomOverlay(svg, t('partView.closePreview'))}
      >
        <Maximize2 size={14} />
      </IconButton>
      <IconButton
        size={24}
        title={t('markdown.widgetDownload')}
        onClick={() => downloadWidgetSvg(svg, 'velmor-visual.svg')}
      >
        <Download size={14} />
      </IconButton>
      <CopyButton text={source} title={t('partView.copySvg')} />
    </div>
  );
}

function showWidgetZoomOverlay(svg: string, closeLabel: string): void {
  // Called as a plain function from a click, not rendered as a component, so it takes its label
  // already translated.
  SvgZoomOverlay(containerOf(svg), closeLabel);
}

function downloadWidgetSvg(svg: string, filename: string): void {
  downloadSvgFile(containerOf(svg), filename);
}

/**
 * The zoom and download helpers take an element, not a string, so the drawing is parsed into a new
 * div. That div is never added to the page, and whatever a helper does to it leaves the drawing on
 * show untouched. Pass only the parsed widget's SVG and not the raw source: innerHTML can start
 * image loads and their handlers even outside the document.
 */
function containerOf(sanitizedSvg: string): Element {
  const container = document.createElement('div');
  container.innerHTML = drawingHtml(sanitizedSvg);
  return container;
}
