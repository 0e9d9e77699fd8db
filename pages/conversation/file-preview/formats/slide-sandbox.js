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
  const { slides } = await previewer.load(deck);
  for (const [index, slide] of slides.entries()) {
    stopChartAnimations(slide.nodes);
    previewer.htmlRender.renderSlide(index);
  }
  // The library draws charts from timers that it has just set.
  await new Promise((resolve) => setTimeout(resolve));
  return previewer.wrapper.innerHTML;
}

/** A hidden frame draws no animation, and a chart would stay at its empty first step. */
function stopChartAnimations(nodes = []) {
  for (const node of nodes) {
    if (node.options) node.options.animation = false;
    stopChartAnimations(node.nodes);
  }
}
