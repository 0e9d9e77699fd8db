/* Answers of a hostile model. Every script calls `pwned`, and every address contains "leak". */
import { fence } from './markdown-samples.ts';

const IMG = '<img src=/leak onerror=pwned()>';
const BREAK_OUT = `"'></pre></code></div>${IMG}`;
const HIDE = '{ display: none !important }';

export const HOSTILE_MARKDOWN = [
  `<script>pwned()</script>\n\n${IMG} <iframe src=/leak></iframe> <style>p ${HIDE}</style>`,
  '[a](javascript:pwned()) [b](JaVa&#83;cript:pwned()) [c](java&#9;script:pwned()) <javascript:pwned()>',
  '[d](<\u0001javascript:pwned()>) [e][r] [f](data:text/html,leak) [g](/leak) [h](//leak)\n\n[r]: javascript:pwned()',
  `[i](<file:///a" onclick="pwned()> '" onclick="pwned()') ![j"onerror="pwned()](javascript:pwned())`,
  String.raw`$\href{javascript:pwned()}{a}\url{javascript:pwned()}\includegraphics{/leak}$ $\text{${IMG}}$ $\oops{${BREAK_OUT}$`,
  String.raw`\[\htmlStyle{background:url(/leak)}{a}\htmlData{a="onclick=pwned()}{b}\] \(\color{red;background:url(/leak)}a\)`,
  String.raw`$\raisebox{3em}{\rule{90em}{9em}}$ $\kern-9em\smash{\rule[-9em]{90em}{90em}}$`,
  `${fence(BREAK_OUT.replaceAll(' ', '/'), BREAK_OUT)}${fence('html', BREAK_OUT)}${fence('constructor', '│')}`,
  `> **Note**${BREAK_OUT}\n\n[1]${BREAK_OUT} [1" onclick="pwned()] \`/a" onclick="pwned().md\``,
  `| ${BREAK_OUT} |\n|:-|\n| \`${IMG}|\` |`,
  fence(
    'widget',
    JSON.stringify({ title: BREAK_OUT, loadingMessages: [BREAK_OUT], content: '<svg viewBox="0 0 1 1"/>' }),
  ),
  fence('widget', `{${BREAK_OUT}`),
];

const XHTML = 'xmlns="http://www.w3.org/1999/xhtml"';

const drawing = (content: string, attributes = '') =>
  `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 99 9" ${attributes}><rect width="9" height="9"/>${content}</svg>`;
const styled = (css: string) => drawing(`<style><![CDATA[${css}]]></style>`);

export const HOSTILE_DRAWINGS = [
  drawing('<script>pwned()</script><g onclick="pwned()" OnLoad="pwned()"/>', 'onload="pwned()"'),
  drawing(`<!-->${IMG}--><![CDATA[>${IMG}]]><?x >${IMG}?>`),
  drawing(`<desc><![CDATA[>${IMG}]]><style>a{b:"&lt;/style&gt;&lt;img src=/leak onerror=pwned()&gt;"}</style></desc>`),
  drawing(`<title><style><g id="&lt;/style>&lt;img src=/leak onerror=pwned()>"/></style></title>`),
  drawing(
    `<style ${XHTML}><![CDATA[a{content:"</style>${IMG}"}]]></style><title ${XHTML}>&lt;/title>&lt;img src=/leak></title>`,
  ),
  drawing(
    `<foreignObject><img ${XHTML} src="/leak" onerror="pwned()"/></foreignObject><image href="/leak"/><use href="/leak#a"/>`,
  ),
  drawing(
    '<x:script xmlns:x="http://www.w3.org/2000/svg">pwned()</x:script><a href="javascript:pwned()"><text>a</text></a>',
  ),
  drawing('<set attributeName="onclick" to="pwned()"/><animate onbegin="pwned()"/><g xml:base="/leak"/>'),
  `<?xml-stylesheet href="/leak"?><!DOCTYPE svg [<!ENTITY s "&#60;script>pwned()&#60;/script>">]>${drawing('&s;')}`,
  ...[
    'url(/leak)',
    String.raw`\75 rl(/leak)`,
    String.raw`u\r\l(/leak)`,
    "image-set('/leak' 1x)",
    "-webkit-image-set('/leak' 1x)",
    "url('\u00a0#leak')",
    'url(#leak)',
    "url(#a), url('/leak')",
  ].flatMap((value) => [
    drawing(`<rect fill="${value}" clip-path="${value}"/>`, `style="background-image: ${value}; mask: ${value}"`),
    styled(`svg { --a: ${value}; background-image: var(--a); cursor: ${value}, auto }`),
  ]),
  styled(`svg { --a: "/leak"; background: image-set(var(--a) 1x) }`),
  styled(String.raw`@\69mport "/leak"; @font-face { font-family: a; src: url(/leak) } svg { font-family: a }`),
  styled(`*, p, body, :root, #bystander, .bystander, :scope ~ *, :has(:scope), body:has(&) ${HIDE}`),
  styled(`} p ${HIDE} a { b: "`),
  styled(`a { --a: }} p ${HIDE} } a[b="}}p{display:none}"] { fill: red } a { --b: {`),
  styled(`a { :is(&, p) ${HIDE} @scope (body) { p ${HIDE} } } @media all { p ${HIDE} } @layer base { p ${HIDE} }`),
  styled(
    '@property --ink-1 { syntax: "*"; inherits: false } @font-face { font-family: "Velmor Latin"; src: local(serif) }',
  ),
  styled('@keyframes fade-in { from, to { visibility: hidden } }'),
  styled(':scope, svg { position: fixed; inset: 0; z-index: 9999; width: 100vw; height: 100vh; background: red }'),
  drawing('', 'style="position: fixed; inset: 0; z-index: 9999; background: red; box-shadow: 0 0 0 9999px red"'),
  drawing('<g id="hostBridge"/><g id="bystander" class="card-button code-copy-btn"/>', 'class="fixed inset-0"'),
];

/** Texts that could overflow the stack or block the page. */
export const OVERSIZED_ANSWERS = [
  fence('svg', drawing('<g>'.repeat(4000) + '</g>'.repeat(4000))),
  fence('svg', styled('@media all {'.repeat(4000))),
  `${Array.from({ length: 400 }, (_, index) => '`'.repeat(index + 1)).join(' x')}\nx`,
  '\\[\n'.repeat(20_000),
  `${'*a '.repeat(3000)}${'b* '.repeat(3000)}`,
  fence('javascript', 'a'.repeat(190_000)),
];

export const HOSTILE_DIAGRAMS = [
  `flowchart TD\n  A["${IMG}<script>pwned()</script><a href='javascript:pwned()'>a</a><video poster=/leak>"]`,
  'flowchart TD\n  A --> B\n  click A call pwned()\n  click B "javascript:pwned()"',
  'flowchart TD\n  A@{ img: "/leak", label: "a" }',
  `flowchart TD\n  A["<div style='position:fixed;inset:0;background:url(/leak)'>a</div><style>p ${HIDE}</style>"]`,
  `%%{init: {"securityLevel": "loose", "themeCSS": "} p ${HIDE} * { background: url(/leak) }"}}%%\nflowchart TD\n  A["${IMG}"]`,
  `---\nconfig:\n  fontFamily: "a; } p ${HIDE} * { mask: url(/leak)"\n---\nflowchart TD\n  A`,
  'sequenceDiagram\n  participant a\n  properties a: {"icon": "/leak"}\n  link a: b @ javascript:pwned()',
  `nonsense ${BREAK_OUT} &lt;img src=/leak onerror=pwned()&gt;`,
  `- ${BREAK_OUT}\n- b`,
];
