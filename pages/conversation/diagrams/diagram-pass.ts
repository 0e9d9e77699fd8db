import { cacheDiagram, cachedDiagram } from './diagram-cache.ts';
import { MermaidDiagramCard, MermaidErrorCard, sourceOfCard } from './diagram-card.ts';
import { renderDiagram } from './diagram-renderer.ts';

/** The page has one renderer, so the jobs of all views run one after another. */
let renderChain: Promise<unknown> = Promise.resolve();

/**
 * Fills the diagram placeholders under the root, and redraws the cards that were drawn in the other theme.
 * @returns Cancels the jobs that have not finished.
 */
export function renderPendingDiagrams(root: Element, isDark: boolean): () => void {
  let cancelled = false;
  for (const element of root.querySelectorAll(`[data-mermaid], .mermaid-rendered[data-dark="${!isDark}"]`)) {
    const pending = element.getAttribute('data-mermaid');
    const source = pending === null ? sourceOfCard(element) : decodeCharacterReferences(pending);
    const svg = cachedDiagram(source, isDark);
    if (svg) showDiagram(element, svg, source, isDark);
    else renderChain = renderChain.then(() => renderMermaidQueued(element, source, isDark, () => cancelled));
  }
  return () => {
    cancelled = true;
  };
}

/** The diagram as the text of an SVG file, when its turn has come. */
export function drawDiagram(source: string, isDark: boolean): Promise<string> {
  const drawing = renderChain.then(() => svgOf(source, isDark));
  renderChain = drawing.catch(() => {});
  return drawing;
}

async function svgOf(source: string, isDark: boolean): Promise<string> {
  const svg = cachedDiagram(source, isDark) ?? (await renderDiagram(source, isDark));
  cacheDiagram(source, isDark, svg);
  return svg;
}

async function renderMermaidQueued(element: Element, source: string, isDark: boolean, isCancelled: () => boolean) {
  const isWanted = () => !isCancelled() && element.isConnected;
  if (!isWanted()) return;
  try {
    const svg = await svgOf(source, isDark);
    if (isWanted()) showDiagram(element, svg, source, isDark);
  } catch (error) {
    if (isWanted()) MermaidErrorCard(element, error instanceof Error ? error.message : String(error), source);
  }
}

function showDiagram(element: Element, svg: string, source: string, isDark: boolean): void {
  MermaidDiagramCard(element, svg, source);
  element.setAttribute('data-dark', String(isDark));
}

/** Models sometimes write an arrow as "--&gt;". Only the references reach the HTML parser, never a tag. */
function decodeCharacterReferences(text: string): string {
  const decoder = document.createElement('textarea');
  return text.replace(/&#?\w+;/g, (reference) => {
    decoder.innerHTML = reference;
    return decoder.value;
  });
}
