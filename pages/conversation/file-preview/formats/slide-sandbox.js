// Runs in the frame that `slide-renderer.ts` opens. Takes the library and one deck, and answers with the slides as HTML.
const { nonce } = document.currentScript;
const PLOTS = /<c:((?:bar|line|area)(?:3D)?Chart)>.*?<\/c:\1>/gs;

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
    await adjustCharts(slides[index].nodes);
    showTemplateShapes(slides[index]);
    fillWithBackground(slides[index]);
    previewer.htmlRender.renderSlide(index);
    fitBackground(slides[index], previewer.wrapper);
  }
  // The library draws charts from timers that it has just set.
  await new Promise((resolve) => setTimeout(resolve));
  return previewer.wrapper.innerHTML;
}

async function adjustCharts(nodes = []) {
  for (const node of nodes) {
    await adjustCharts(node.nodes);
    if (!node.options) continue;
    await readAllPlots(node);
    const { options } = node;
    // A hidden frame draws no animation, and the chart would stay at its empty first step.
    options.animation = false;
    options.grid = { containLabel: true, left: 8, right: 8, top: 40, bottom: 32 };
    // The library gives this title to every chart that has none.
    if (options.title?.text === '图表标题') options.title.text = '';
  }
}

/** Of bars and lines in one chart, the library reads only the lines. So it gets the chart once with each of them. */
async function readAllPlots(chart) {
  const { pptx } = chart;
  let plots = [];
  const readPlot = async (index) => {
    chart.options = { ...chart.options, series: [], color: [] };
    chart.pptx = {
      async getXmlByPath(path) {
        const xml = await pptx.getXmlByPath(path);
        plots = xml.match(PLOTS) ?? [];
        return xml.replace(PLOTS, (plot) => (plot === plots[index] ? plot : ''));
      },
    };
    await chart.parseNode();
    return chart.options;
  };
  const read = [await readPlot(0)];
  while (read.length < plots.length) read.push(await readPlot(read.length));
  if (read.length === 1) return;

  const axes = plots.map((plot) => /<c:axId val="([^"]*)"/.exec(plot)?.[1]);
  const ownAxes = [...new Set(axes)];
  const valueAxis = chart.options.yAxis?.type === 'category' ? 'xAxis' : 'yAxis';
  chart.options[valueAxis] = ownAxes.map(() => ({ type: 'value', alignTicks: true }));
  chart.options.color = read.flatMap(({ color }) => color);
  chart.options.series = read.flatMap(({ series }, index) =>
    series.map((each) => ({ ...each, [`${valueAxis}Index`]: ownAxes.indexOf(axes[index]) })),
  );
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
