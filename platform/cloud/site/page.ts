/*
 * Builds the HTML frame that the site's pages share, and the boxes for their rows. The `html` tag
 * escapes plain strings and leaves its own results alone, so titles travel as strings and content
 * as Markup. The language is worked out anew for each request from a header, and no state is kept.
 */
import type { Context } from 'hono';
import { html } from 'hono/html';

export type Markup = ReturnType<typeof html>;

/**
 * With 'self' as the only source, inline scripts and styles are blocked, so the frame loads both
 * from addresses under /site/.
 */
const HEADERS = {
  'Content-Security-Policy': "default-src 'self'; frame-ancestors 'none'",
  'Cache-Control': 'no-store',
  'Referrer-Policy': 'no-referrer',
};

/** Chooses between a Chinese and an English text by the browser's language. */
export function wordsFor(c: Context): (chinese: string, english: string) => string {
  // Only the start of the header counts: "en-GB,zh;q=0.9" gives English. A missing header becomes
  // '' and matches `$`, which gives Chinese, as "*" does.
  const isChinese = /^(?:zh|\*|$)/i.test(c.req.header('Accept-Language') ?? '');
  return (chinese, english) => (isChinese ? chinese : english);
}

/** The frame around every page of the local cloud. */
export function page(c: Context, title: string, lead: string, content: Markup | Markup[]) {
  const t = wordsFor(c);
  const name = t('本地云', 'Local cloud');
  const whole = html`<!doctype html>
    <html lang="${t('zh', 'en')}">
      <head>
        <meta charset="utf-8">
        <meta name="viewport" content="width=device-width, initial-scale=1">
        <title>${title} · Velmor</title>
        <link rel="icon" href="/site/mark.svg">
        <link rel="stylesheet" href="/site/style.css">
        <script type="module" src="/site/page.js"></script>
      </head>
      <body>
        <header><a href="/"><img src="/site/mark.svg" alt="" width="24" height="24"><b>Velmor</b>${name}</a></header>
        <main><h1>${title}</h1><p class="lead">${lead}</p>${content}</main>
        <footer>
          <a href="/legal/terms">${t('服务协议', 'Terms of Service')}</a>
          <a href="/legal/privacy">${t('隐私政策', 'Privacy Policy')}</a>
        </footer>
      </body>
    </html>`;
  return c.html(whole, 200, HEADERS);
}

/** One bordered box whose rows are split by lines. */
export function card(rows: Markup | Markup[]): Markup {
  return html`<div class="card">${rows}</div>`;
}
