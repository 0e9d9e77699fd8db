/**
 * Builds elements and style sheets from plain values. A child that is `false` is skipped, so
 * `condition && element` can stand in the list, and a string becomes text, not markup.
 */
type Child = Node | string | false;

/** Makes an element. `properties` are its own: `className`, `ariaLabel`, `onclick`. */
export function draw<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  properties: Partial<Omit<HTMLElementTagNameMap[Tag], 'style'>> = {},
  ...children: Child[]
): HTMLElementTagNameMap[Tag] {
  const element = Object.assign(document.createElement(tag), properties);
  element.append(...children.filter((child) => child !== false));
  return element;
}

export function styleSheet(...texts: string[]): CSSStyleSheet {
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(texts.join('\n'));
  return sheet;
}
