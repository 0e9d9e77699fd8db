/**
 * Installs the agent's cursor in a document, once. It sets styles and animations through the object model only, which
 * a page's content security policy allows, and is hidden from the accessibility tree, which the agent reads.
 */
export const INSTALL_CURSOR_SCRIPT = `(() => {
  try {
    if (window.__ghostCursorInstalled) return 'already';
    const root = document.body || document.documentElement;
    if (!root) return 'no-root';
    window.__ghostCursorInstalled = true;

    const hostNode = (kind, style) => {
      const node = document.createElement('div');
      node.setAttribute('data-velmor-host-node', kind);
      node.setAttribute('aria-hidden', 'true');
      node.style.cssText = 'all: initial; position: fixed; pointer-events: none;' + style;
      return node;
    };
    const svgNode = (name, attributes) => {
      const node = document.createElementNS('http://www.w3.org/2000/svg', name);
      for (const [key, value] of Object.entries(attributes)) node.setAttribute(key, value);
      return node;
    };
    const guarded = (step) => (...values) => {
      try {
        step(...values);
      } catch {
        // A failure of the cursor must not show up as an error of the page.
      }
    };

    const cursor = hostNode(
      'ghost-cursor',
      'left: -100px; top: -100px; width: 24px; height: 24px; z-index: 2147483647; opacity: 0;' +
        'transition: opacity 0.15s; filter: drop-shadow(0 1px 2px rgba(0, 0, 0, 0.35));',
    );
    cursor.id = '__ghost_cursor';
    const arrow = svgNode('svg', { width: 24, height: 24, viewBox: '0 0 24 24' });
    arrow.append(
      svgNode('path', {
        d: 'M1.5 1.5 9 21.5l3.2-9.3 9.3-3.2Z',
        fill: '#1f6feb',
        stroke: '#fff',
        'stroke-width': 1.5,
        'stroke-linejoin': 'round',
      }),
    );
    // In a shadow root, out of reach of the page's rules for drawings.
    cursor.attachShadow({ mode: 'closed' }).append(arrow);
    root.append(cursor);

    const move = (x, y) => Object.assign(cursor.style, { left: x + 'px', top: y + 'px' });
    const ripple = (x, y) => {
      if (!document.body) return;
      const circle = hostNode(
        'ghost-cursor-ripple',
        'width: 40px; height: 40px; border-radius: 50%; background: rgba(31, 111, 235, 0.3); z-index: 2147483646;',
      );
      Object.assign(circle.style, { left: x - 20 + 'px', top: y - 20 + 'px' });
      document.body.append(circle);
      circle.animate({ scale: [0.5, 2.5], opacity: [1, 0] }, { duration: 500, easing: 'ease-out', fill: 'forwards' });
      setTimeout(() => circle.remove(), 500);
    };
    const press = (x, y) => {
      move(x, y);
      // The user's own clicks in a tab leave no mark.
      if (cursor.style.opacity === '1') ripple(x, y);
    };
    const centreOf = (element) => {
      const box = element.getBoundingClientRect();
      return [box.left + box.width / 2, box.top + box.height / 2];
    };
    const listen = (type, step) => document.addEventListener(type, guarded(step), true);
    listen('mousemove', (event) => move(event.clientX, event.clientY));
    listen('mousedown', (event) => press(event.clientX, event.clientY));
    listen('click', ({ clientX, clientY, target }) => press(...(clientX || clientY ? [clientX, clientY] : centreOf(target))));
    listen('focusin', (event) => move(...centreOf(event.target)));

    window.__ghostCursorMove = guarded(move);
    window.__ghostCursorRipple = guarded(ripple);
    window.__ghostCursorHide = guarded(() => (cursor.style.opacity = '0'));
    window.__ghostCursorShow = guarded(() => {
      if (parseFloat(cursor.style.left) < 0 || parseFloat(cursor.style.top) < 0) move(innerWidth / 2, innerHeight / 2);
      cursor.style.opacity = '1';
    });
    return 'installed';
  } catch (error) {
    return 'error:' + error.message;
  }
})()`;
