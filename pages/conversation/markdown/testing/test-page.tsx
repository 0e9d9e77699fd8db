/* A page with one Markdown view, which tests/testing/markdown-page.ts controls in a real browser. */
import type { ComponentProps } from 'react';
import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import '../../../app/page.css';
import { showHudToast } from '../../../shell/base/hud-toast.ts';
import { installLightCopying } from '../../../shell/base/light-copying.ts';
import { MarkdownView } from '../markdown-view.tsx';
import { MessageSearchContext } from '../message-search-context.ts';
import { WorkingDirContext } from '../working-dir-context.ts';

type Shown = ComponentProps<typeof MarkdownView> & {
  workingDir?: string;
  search?: ComponentProps<typeof MessageSearchContext>['value'];
  /** Another key gives a new view. */
  key?: string;
};

installLightCopying();
const container = document.getElementById('root') ?? document.body;
const root = createRoot(container);

function show({ workingDir = '', search = { query: '', activeOffset: -1 }, key, ...props }: Shown): void {
  flushSync(() =>
    root.render(
      <WorkingDirContext value={workingDir}>
        <MessageSearchContext value={search}>
          <MarkdownView key={key} {...props} />
        </MessageSearchContext>
      </WorkingDirContext>,
    ),
  );
}

/** Every element and attribute of the view that could run a script or load something. */
function activeContent(): string[] {
  const elements = container.querySelectorAll(
    'script, iframe, object, embed, link, meta, base, form, input, video, audio, foreignObject, use, image, svg a, img',
  );
  const attributes = [...container.querySelectorAll('*')]
    .flatMap((element) => [...element.attributes])
    .filter(
      ({ name, value }) => /^on/i.test(name) || (/href$/.test(name) && /^\W*(?:javascript|vbscript):/i.test(value)),
    );
  return [
    ...[...elements].filter((each) => !each.matches('img[src^="data:image/"]')).map((each) => each.outerHTML),
    ...attributes.map(({ name, value }) => `${name}=${value}`),
  ];
}

/** Renders every beginning of the source, as a stream and as an answer that was cut off there. */
function streamByLetter(source: string): string[] {
  const found = new Set<string>();
  const now = performance.now;
  // With a clock that jumps, the view draws each beginning at once instead of one per frame.
  let time = performance.now();
  performance.now = () => (time += 1000);
  for (const streaming of [true, false]) {
    for (let length = 0; length <= source.length; length += 1) {
      show({ source: source.slice(0, length), streaming });
      for (const each of activeContent()) found.add(each);
    }
  }
  performance.now = now;
  return [...found];
}

/** Appends tokens at the given rate while following the end of the text, and gives the duration of each frame. */
async function streamTokens(start: string, tokens: string[], perSecond: number): Promise<number[]> {
  const frames: number[] = [];
  const startedAt = performance.now();
  let count = 0;
  const timer = setInterval(() => {
    count = Math.floor(((performance.now() - startedAt) * perSecond) / 1000);
    show({ source: start + tokens.slice(0, count).join(''), streaming: true });
  }, 1000 / perSecond);
  for (let last = performance.now(); count < tokens.length; ) {
    await new Promise(requestAnimationFrame);
    container.scrollIntoView({ block: 'end' });
    frames.push(performance.now() - last);
    last = performance.now();
  }
  clearInterval(timer);
  return frames;
}

Object.assign(globalThis, { testPage: { show, activeContent, streamByLetter, streamTokens, showHudToast } });
