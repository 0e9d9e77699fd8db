// Runs inside the sandboxed frame of diagram-renderer.ts. The page inserts it as text, so it can import nothing.
const { nonce } = document.currentScript;

addEventListener('message', function start({ source, data: libraryCode, ports: [port] }) {
  if (source !== parent) return;
  removeEventListener('message', start);
  document.head.append(Object.assign(document.createElement('script'), { nonce, textContent: libraryCode }));
  port.onmessage = async ({ data: request }) => {
    if (request.settings) return mermaid.initialize(request.settings);
    try {
      port.postMessage({ svg: await draw(request) });
    } catch (error) {
      port.postMessage({ error: String(error?.message ?? error) });
    }
  };
  port.postMessage('ready');
});

async function draw({ id, source, ground }) {
  const { svg } = await mermaid.render(id, source);
  return asImageFile(svg, ground);
}

/** The library writes HTML that fills its container. An image must be well-formed XML with a size of its own. */
function asImageFile(markup, ground) {
  const svg = new DOMParser().parseFromString(markup, 'text/html').querySelector('svg');
  const { width, height } = svg.viewBox.baseVal;
  svg.setAttribute('width', width || 800);
  svg.setAttribute('height', height || 600);
  svg.style.removeProperty('max-width');
  svg.style.background = ground;
  // The parser keeps these as ordinary attributes, and the serialiser would declare the namespace a second time.
  for (const element of svg.querySelectorAll('foreignObject [xmlns]')) element.removeAttribute('xmlns');
  return new XMLSerializer().serializeToString(svg);
}
