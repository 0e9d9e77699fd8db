/*
 * The diagram library lays a diagram out in a live document, where a picture in a label or a `url()` in a style would
 * be requested before anything could be sanitised. So it runs in a frame without origin, network or host bridge, and
 * its result is only ever shown as an image.
 */
import { fieldsOf } from '@velmor/shared/is-record';
import type { MermaidConfig } from 'mermaid';
import libraryUrl from 'mermaid/dist/mermaid.min.js?url';
import { colorOf } from '../../shell/base/theme-tokens.ts';
import { i18n } from '../../shell/base/translation.ts';
import sandboxScript from './diagram-sandbox.js?raw';

/** The dates below a Gantt chart are wider than their distance, and would cover each other. */
const SLANTED_DATES = '.grid .tick text { transform: rotate(-35deg); text-anchor: end !important }';

/** Some sources keep the library busy for ever, and all later diagrams would wait behind them. */
const RENDER_TIMEOUT_MS = 30_000;

/**
 * The library draws a part of these kinds in black or dark grey, whatever the theme. Likewise, a node with a colour of
 * its own but none for its text was made for the dark text of the light theme.
 */
const NEEDS_LIGHT_GROUND =
  /^\s*(?:(?:C4(?:Context|Container|Component|Dynamic|Deployment)|eventmodeling|treeView-beta|wardley-beta)\b|(?:style|classDef)\s(?!.*[\s,]color:).*[\s,]fill:)/m;

interface Sandbox {
  frame: HTMLIFrameElement;
  port: MessagePort;
  /** The theme of the settings that the library has. Undefined until it has received them. */
  dark?: boolean;
}

const diagramRendererState: { importPromise?: Promise<Sandbox>; importFailed: boolean } = { importFailed: false };

let nextDiagramId = 0;

/** Draws a diagram as the text of an SVG file. Calls must not overlap. */
export async function renderDiagram(source: string, isDark: boolean): Promise<string> {
  const sandbox = await loadMermaid();
  const needsLightGround = isDark && NEEDS_LIGHT_GROUND.test(source);
  const dark = isDark && !needsLightGround;
  if (sandbox.dark !== dark) initDiagramRenderer(sandbox, dark);
  const ground = needsLightGround ? colorOf('surface', false) : '';
  sandbox.port.postMessage({ id: `mermaid-${nextDiagramId++}`, source, ground });
  const { svg, error } = fieldsOf(await nextReply(sandbox));
  if (typeof svg !== 'string') throw new Error(String(error));
  return svg;
}

async function loadMermaid(): Promise<Sandbox> {
  if (diagramRendererState.importFailed) throw new Error('mermaid import previously failed');
  try {
    diagramRendererState.importPromise ??= startSandbox();
    return await diagramRendererState.importPromise;
  } catch (error) {
    diagramRendererState.importFailed = true;
    throw error;
  }
}

async function startSandbox(): Promise<Sandbox> {
  const response = await fetch(libraryUrl);
  if (!response.ok) throw new Error(`${response.status} ${libraryUrl}`);
  const libraryCode = await response.text();

  const nonce = crypto.randomUUID();
  const policy = `default-src 'none'; script-src 'nonce-${nonce}'; style-src 'unsafe-inline'; img-src data:`;
  const frame = document.createElement('iframe');
  frame.className = 'diagram-sandbox';
  frame.inert = true;
  frame.sandbox.add('allow-scripts');
  // Charts take the width of the body, and a frame that is never painted may have none.
  frame.srcdoc = `<!doctype html><meta http-equiv="Content-Security-Policy" content="${policy}">
    <body style="width: 860px"><script nonce="${nonce}">${sandboxScript}</script>`;
  await new Promise((resolve) => {
    frame.addEventListener('load', resolve);
    document.body.append(frame);
  });

  const { port1, port2 } = new MessageChannel();
  // The time limit is only for the drawing, because on a busy machine the library may take as long to start.
  const started = new Promise((resolve) => {
    port1.onmessage = resolve;
  });
  frame.contentWindow?.postMessage(libraryCode, '*', [port2]);
  await started;
  return { frame, port: port1 };
}

function nextReply({ frame, port }: Sandbox): Promise<unknown> {
  return new Promise((resolve, reject) => {
    const timeout = setTimeout(() => {
      port.close();
      frame.remove();
      diagramRendererState.importPromise = undefined;
      reject(new Error(i18n.t('mermaid.timedOut')));
    }, RENDER_TIMEOUT_MS);
    port.onmessage = ({ data }) => {
      clearTimeout(timeout);
      resolve(data);
    };
  });
}

function initDiagramRenderer(sandbox: Sandbox, isDark: boolean): void {
  const settings: MermaidConfig = {
    startOnLoad: false,
    theme: isDark ? 'dark' : 'default',
    themeVariables: isDark ? darkSeriesColors() : {},
    securityLevel: 'strict',
    fontFamily: 'monospace',
    suppressErrorRendering: true,
    htmlLabels: true,
    flowchart: { useMaxWidth: true },
    themeCSS: SLANTED_DATES,
  };
  sandbox.port.postMessage({ settings });
  sandbox.dark = isDark;
}

/** The first slices and branches of the library's dark theme are black. */
function darkSeriesColors(): Record<string, string> {
  const names = ['accent-line', 'ok-line', 'warn-line', 'bad-line', 'think-line'] as const;
  return Object.fromEntries(
    names.flatMap((name, index) => [`pie${index + 1}`, `cScale${index}`].map((key) => [key, colorOf(name, true)])),
  );
}
