/**
 * As a `ref`: keeps a toolbar's two groups within its width. When the labels do not fit, `data-layout` becomes "icon";
 * when the icons do not fit either, the groups are scaled down.
 */
export function keepToolbarFitted(toolbar: HTMLElement | null): (() => void) | undefined {
  if (!toolbar) return undefined;
  const refit = () => fitToolbar(toolbar);
  const sizes = new ResizeObserver(refit);
  // The groups are watched through their content: fitting resizes them, which a resize observer reports as a loop.
  const content = new MutationObserver(refit);
  sizes.observe(toolbar);
  content.observe(toolbar, { subtree: true, childList: true, characterData: true });
  document.fonts.addEventListener('loadingdone', refit);
  return () => {
    sizes.disconnect();
    content.disconnect();
    document.fonts.removeEventListener('loadingdone', refit);
  };
}

function fitToolbar(toolbar: HTMLElement): void {
  const available = toolbar.clientWidth;
  if (available === 0) return;
  toolbar.style.removeProperty('--toolbar-scale');
  toolbar.dataset.layout = 'full';
  if (neededWidth(toolbar) <= available) return;
  toolbar.dataset.layout = 'icon';
  const needed = neededWidth(toolbar);
  if (needed > available) toolbar.style.setProperty('--toolbar-scale', String((available - 1) / needed));
}

function neededWidth(toolbar: HTMLElement): number {
  const { columnGap, paddingLeft, paddingRight } = getComputedStyle(toolbar);
  const groups = [...toolbar.children].map(({ clientWidth }) => clientWidth);
  const spacing =
    Number.parseFloat(columnGap) * (groups.length - 1) +
    Number.parseFloat(paddingLeft) +
    Number.parseFloat(paddingRight);
  return groups.reduce((sum, width) => sum + width, spacing);
}
