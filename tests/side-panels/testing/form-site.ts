/*
 * Serves small HTML pages from a local HTTP server and records what reaches it, so that a test can
 * check requests as well as what is on screen. `formSite` returns one mutable object that the
 * request handler keeps updating, so a test reads the current counts and paths from it at any
 * time. Each path is recorded before the handler chooses an answer, so requests that fail or wait
 * are counted too. The server ends with the test that started it.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { onTestFinished } from 'vitest';

/**
 * A press anywhere in the body sends a request to `/pressed`, which tells a test that the click
 * reached the page itself.
 */
const FORM = `<title>Order form</title><body style="margin:0" onpointerdown="fetch('/pressed')">
<p></p><script>(onresize = () => (document.querySelector('p').textContent = 'Width ' + innerWidth))()</script>
<form action="/done"><label>Name <input name="name"></label><div style="height:1500px"></div><button>Send</button></form>`;

const OPENER = '<title>Opener</title><a href="/" target="_blank" style="position: fixed; inset: 0">Order</a>';

/**
 * Enter submits a form with a single text field even without a button. Typing `Ada` here requests
 * `/broken?name=Ada`.
 */
const SIGN_IN = '<title>Sign in</title><form action="/broken"><input name="name" style="position: fixed; inset: 0">';

const TICKET = `<title>Ticket</title><form method="post" action="/saved"><input name="text" style="position: fixed; inset: 0">`;

/** Its answer takes until `answerOrder` is called. */
const ORDER = `<title>Order</title><form method="post" action="/ordered"><input name="text" style="position: fixed; inset: 0">`;

/** Warns its user before a text is lost. */
const WIKI = `<title>Wiki</title><a href="/one" style="position: fixed; inset: 0 0 80%">Home</a>
<div contenteditable style="position: fixed; inset: 20% 0 0" oninput="window.onbeforeunload = (event) => event.preventDefault()"></div>
<form method="post" action="/one" style="position: fixed; bottom: 0"><button>Publish</button></form>`;

/** Sends its form by script, and stays the same document. Until then, it warns its user before the text is lost. */
const FEEDBACK = `<title>Feedback</title><form oninput="window.onbeforeunload = (event) => event.preventDefault()"
  onsubmit="event.preventDefault(); fetch('/done?name=' + word.value, { method: 'POST' })
    .then(() => { this.reset(); window.onbeforeunload = null; document.title = 'Sent'; })">
<input id="word" style="position: fixed; inset: 0">`;

/**
 * A site on loopback with a form that shows its width and has its button below the fold. Any other path returns a page
 * with that name.
 */
export async function formSite() {
  const site = { url: '', submitted: [] as string[], visited: [] as string[], presses: 0, answerOrder: () => {} };
  const server = createServer((request, response) => {
    // `request.url` holds only path and query, so it needs a base to be parsed.
    const { pathname, searchParams } = new URL(request.url ?? '', site.url);
    site.visited.push(pathname);
    // The connection is cut without an answer, unlike `/empty`, which answers with status 500 and
    // no body.
    if (pathname === '/broken') return void request.socket.destroy();
    if (pathname === '/empty') return void response.writeHead(500).end();
    if (pathname === '/pressed') site.presses += 1;
    if (pathname === '/done') site.submitted.push(searchParams.get('name') ?? '');
    response.setHeader('Content-Type', 'text/html; charset=utf-8');
    if (pathname === '/opener') return void response.end(OPENER);
    if (pathname === '/sign-in') return void response.end(SIGN_IN);
    if (pathname === '/order') return void response.end(ORDER);
    if (pathname === '/ordered') {
      // Until this line has run, `answerOrder` does nothing, so a test must first see `/ordered`
      // in `visited`. A second order would replace the function, and the first could no longer be
      // answered.
      site.answerOrder = () => response.end('<title>Ordered</title>');
      return;
    }
    if (pathname === '/wiki') return void response.end(WIKI);
    if (pathname === '/ticket') return void response.end(TICKET);
    if (pathname === '/feedback') return void response.end(FEEDBACK);
    if (pathname === '/account') {
      response.setHeader('Set-Cookie', 'user=me');
      return void response.end(`<title>${request.headers.cookie ? 'Known' : 'Unknown'} visitor</title>`);
    }
    response.end(pathname === '/' ? FORM : `<title>Page ${pathname.slice(1)}</title><h1>Thank you</h1>`);
  });
  // Port 0 lets the system choose a free port, which is known only after `listening`.
  await once(server.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => {
    // An order still waiting for its answer would keep its connection open, and the server with
    // it.
    server.closeAllConnections();
    server.close();
  });
  site.url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return site;
}
