import type { Language } from '@velmor/shared/actions/window';
import axe, { type AxeResults } from 'axe-core';
import type { Page } from 'playwright-core';
import { zh } from '../../../pages/shell/catalogues/zh.ts';

/** The product's own blues, which the theme does not change: the settings' current tab and the update button. */
const FIXED_COLOURS = /^color-contrast: .*foreground color: #(0a84ff|1677ff)/;

/**
 * The serious and critical violations that axe finds in the page, one line for each element. The rule that is off does
 * not know that Chromium itself lets the keyboard reach an area that scrolls.
 */
export async function accessibilityFindings(page: Page): Promise<string[]> {
  await page.evaluate(`globalThis.axe || (() => { ${axe.source} })()`);
  const { violations } = await page.evaluate<AxeResults>(
    `axe.run(document, { iframes: false, rules: { 'scrollable-region-focusable': { enabled: false } }, resultTypes: ['violations'], runOnly: ['wcag2a', 'wcag2aa', 'wcag21a', 'wcag21aa'] })`,
  );
  return violations
    .filter(({ impact }) => impact === 'serious' || impact === 'critical')
    .flatMap(({ id, nodes }) =>
      nodes.map(({ target, failureSummary }) => `${id}: ${target.join(' ')} ${failureSummary?.split('\n')[1]?.trim()}`),
    )
    .filter((finding) => !FIXED_COLOURS.test(finding));
}

/**
 * Raw keys of the catalogues, Chinese in an English page, and text that is cut off without an ellipsis.
 * @param language Left out for a page that may hold any.
 */
export async function textFindings(page: Page, language?: Language): Promise<string[]> {
  const { texts, cut } = await page.evaluate<{ texts: string[]; cut: string[] }>(READ_TEXTS);
  const rawKeys = texts.filter((text) => RAW_KEY.test(text));
  const chinese = language === 'en' ? texts.filter((text) => /\p{Script=Han}/u.test(text) && text !== '中文') : [];
  return [
    ...rawKeys.map((text) => `raw key: ${text}`),
    ...chinese.map((text) => `Chinese: ${text.slice(0, 80)}`),
    ...cut.map((text) => `cut off: ${text}`),
  ];
}

const RAW_KEY = new RegExp(`^(${Object.keys(zh).join('|')})(\\.[A-Za-z][A-Za-z0-9]*)+$`);

/** Runs in the page, which has no types here. */
const READ_TEXTS = `(() => {
  const texts = new Set();
  const cut = new Set();
  const shown = (element) => element.checkVisibility({ opacityProperty: true, visibilityProperty: true });
  for (const element of document.querySelectorAll('[title], [aria-label], [placeholder], [alt]')) {
    if (!shown(element)) continue;
    for (const name of ['title', 'aria-label', 'placeholder', 'alt']) texts.add(element.getAttribute(name)?.trim() ?? '');
  }
  const walker = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT);
  for (let node = walker.nextNode(); node; node = walker.nextNode()) {
    const text = node.data.trim();
    const parent = node.parentElement;
    if (!text || !shown(parent) || parent.closest('script, style, svg, .katex, [aria-hidden=true]')) continue;
    texts.add(text);
    if (isCutOff(node, parent)) cut.add(text.slice(0, 60) + ' in ' + describe(parent));
  }
  texts.delete('');
  return { texts: [...texts], cut: [...cut] };

  /** Whether a box that neither scrolls nor draws an ellipsis hides the end of the text. */
  function isCutOff(node, parent) {
    const range = document.createRange();
    range.selectNodeContents(node);
    const { left, right, top, width } = range.getBoundingClientRect();
    if (width < 2) return false;
    for (let box = parent; box; box = box.parentElement) {
      const { overflowX, textOverflow, webkitLineClamp, clipPath } = getComputedStyle(box);
      if (overflowX === 'visible') continue;
      const area = box.getBoundingClientRect();
      if (area.width < 2 || clipPath !== 'none') return false;
      if (textOverflow === 'ellipsis' || webkitLineClamp !== 'none') return false;
      if (overflowX === 'auto' || overflowX === 'scroll') return false;
      if (right > area.right + 1 || left < area.left - 1) return true;
    }
    return right > innerWidth + 1 && top < innerHeight;
  }
  function describe(element) {
    const classes = String(element.className).split(' ').slice(0, 4).join('.');
    return element.tagName.toLowerCase() + (classes && '.' + classes);
  }
})()`;
