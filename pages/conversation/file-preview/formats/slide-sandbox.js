// Runs in the frame that `slide-renderer.ts` opens. Takes the library and one deck, and answers with the slides as HTML.
const { nonce } = document.currentScript;

addEventListener(
  'message',
  ({ data, ports: [port] }) => {
    render(data).then(
      (html) => port.postMessage({ html }),
      (error) => port.postMessage({ error: String(error) }),
    );
  },
  { once: true },
);

async function render({ library, deck, width }) {
  document.head.append(Object.assign(document.createElement('script'), { nonce, textContent: library }));
  // Never attached, so that a tag in a slide's text cannot navigate the frame or open a connection.
  const previewer = globalThis.pptxPreview.init(document.createElement('div'), { width, mode: 'list' });
  const { slides } = await previewer.load(deck.bytes);
  for (const path of deck.slidePaths) {
    const index = slides.findIndex(({ name }) => name === path);
    if (index < 0) continue;
    adjustCharts(slides[index].nodes);
    showTemplateShapes(slides[index]);
    fillWithBackground(slides[index]);
    previewer.htmlRender.renderSlide(index);
    fitBackground(slides[index], previewer.wrapper);
  }
  // The library draws charts from timers that it has just set.
  await new Promise((resolve) => setTimeout(resolve));
  return previewer.wrapper.innerHTML;
}

function adjustCharts(nodes = []) {
  for (const { options, nodes: children } of nodes) {
    adjustCharts(children);
    if (!options) continue;
    // A hidden frame draws no animation, and the chart would stay at its empty first step.
    options.animation = false;
    options.grid = { containLabel: true, left: 8, right: 8, top: 40, bottom: 32 };
    // The library gives this title to every chart that has none.
    if (options.title?.text === '图表标题') options.title.text = '';
  }
}

/** The library gives the background picture of a slide a size without a unit, which the browser ignores. */
function fitBackground(slide, wrapper) {
  const { type, fillRect = {} } = backgroundOf(slide) ?? {};
  if (type !== 'blipFill') return;
  const { l = 0, t = 0, r = 0, b = 0 } = fillRect;
  const picture = [...wrapper.querySelectorAll('[style*="background-image"]')].at(-1);
  if (picture) picture.style.backgroundSize = `${100 * (1 - l - r)}% ${100 * (1 - t - b)}%`;
}

function backgroundOf({ background, slideLayout }) {
  const backgrounds = [background, slideLayout.background, slideLayout.slideMaster.background];
  return backgrounds.find(({ type }) => type !== 'none');
}

/** A shape can be filled with the background of the slide. The library gives it another colour, often white. */
function fillWithBackground(slide) {
  const background = backgroundOf(slide);
  for (const node of [...slide.nodes, ...slide.slideLayout.nodes, ...slide.slideLayout.slideMaster.nodes]) {
    if (!node.background || !/^(1|true)$/.test(node.source.attrs?.useBgFill)) continue;
    // The library fills no shape with a picture.
    node.background = background?.type === 'blipFill' ? undefined : background;
  }
}

/** Of a layout and a master, the library draws only shapes with a mark that LibreOffice and generators do not write. */
function showTemplateShapes({ slideLayout }) {
  for (const node of [...slideLayout.nodes, ...slideLayout.slideMaster.nodes]) {
    const isPlaceholder = node.source['p:nvSpPr']?.['p:nvPr']?.['p:ph'];
    if (!isPlaceholder) node.userDrawn = true;
  }
}
