/* The charts of a PowerPoint file. */
import { childOf, elementFrom, rename } from './xml-elements.ts';

/** The library draws nothing for these kinds of charts. The similar ones have the same series and categories. */
const SIMILAR_PLOTS = { radarChart: 'lineChart', stockChart: 'lineChart', ofPieChart: 'pieChart' };
const DAYS_FROM_1900_TO_1970 = 25_569;
const DAY_MS = 86_400_000;
const ACCENT_COUNT = 6;
const TRANSPARENT = '<a:srgbClr val="FFFFFF"><a:alpha val="0"/></a:srgbClr>';
/** A zero-width space: as a category it cannot be seen, and as a value it is no number. */
const BLANK = '\u200B';

/** Rewrites a chart so that the library draws all of it. It leaves one empty if a series or a slice has no plain colour. */
export function completeChart(chart: Document): void {
  for (const [name, similar] of Object.entries(SIMILAR_PLOTS)) {
    for (const plot of chart.querySelectorAll(name)) rename(plot, similar);
  }
  for (const categories of chart.querySelectorAll('multiLvlStrRef')) keepFirstLevel(categories);
  for (const categories of chart.querySelectorAll('cat > numRef')) writeDates(categories);
  addBlankPoints(chart);
  const style = Number(chart.querySelector('style')?.getAttribute('val') ?? 2);
  addPlainColors(chart.querySelectorAll('ser'), style);
  for (const series of chart.querySelectorAll(':is(pieChart, pie3DChart, doughnutChart) > ser')) {
    addSlices(series);
    addPlainColors(series.querySelectorAll(':scope > dPt'), style);
  }
}

/** The library numbers the categories of a chart when they could have several levels. The first level is the axis. */
function keepFirstLevel(categories: Element): void {
  const [first, ...others] = categories.querySelectorAll('lvl');
  for (const level of others) level.remove();
  first?.replaceWith(...first.children);
  for (const cache of categories.querySelectorAll('multiLvlStrCache')) rename(cache, 'strCache');
  rename(categories, 'strRef');
}

/** The library shows the categories of a chart as they are stored, and dates are stored as days since 1900. */
function writeDates(categories: Element): void {
  const code = categories.querySelector('formatCode')?.textContent ?? '';
  const format = code.replace(/"[^"]*"|\\.|\[[^\]]*\]/g, '');
  if (!/[yd]|mmm/i.test(format)) return;
  const length = /d/i.test(format) ? 'YYYY-MM-DD'.length : 'YYYY-MM'.length;
  for (const value of categories.querySelectorAll('v')) {
    if (!/^\d{1,6}(?:\.\d+)?$/.test(value.textContent)) continue;
    const date = new Date((Number(value.textContent) - DAYS_FROM_1900_TO_1970) * DAY_MS);
    value.textContent = date.toISOString().slice(0, length);
  }
}

/** A blank cell has no point in the file. The library counts the points, and would move later values to its place. */
function addBlankPoints(chart: Document): void {
  const indexOf = (point: Element) => Number(point.getAttribute('idx'));
  const indexes = new Set([...chart.querySelectorAll('ser > :is(cat, val) pt')].map(indexOf));
  const ordered = [...indexes].sort((a, b) => a - b);
  for (const cache of chart.querySelectorAll('ser > :is(cat, val) > * > :is(strCache, numCache)')) {
    const points = new Map([...cache.querySelectorAll('pt')].map((point) => [indexOf(point), point]));
    // The library would divide by a sum that is no number.
    const blank = cache.matches(':has(> grouping[val="percentStacked"]) val *') ? '0' : BLANK;
    const add = (index: number) => elementFrom(`<c:pt idx="${index}"><c:v>${blank}</c:v></c:pt>`);
    cache.append(...ordered.map((index) => points.get(index) ?? add(index)));
  }
}

/** Gives a pie one slice for each category, in their order. */
function addSlices(series: Element): void {
  const indexOf = (slice: Element) => childOf(slice, 'idx')?.getAttribute('val');
  const slices = new Map([...series.querySelectorAll(':scope > dPt')].map((slice) => [indexOf(slice), slice]));
  for (const slice of slices.values()) slice.remove();
  for (const category of series.querySelectorAll('cat pt')) {
    const index = category.getAttribute('idx');
    series.append(slices.get(index) ?? elementFrom(`<c:dPt><c:idx val="${index}"/></c:dPt>`));
  }
}

/** @param parts All series of a chart, or all slices of a pie. */
function addPlainColors(parts: Iterable<Element>, style: number): void {
  const indexed = [...parts].map((part) => {
    return { part, index: Number(childOf(part, 'idx')?.getAttribute('val')) };
  });
  const count = Math.max(...indexed.map(({ index }) => index)) + 1;
  for (const { part, index } of indexed) {
    const shape = childOf(part, 'spPr') ?? elementFrom(`<c:spPr/>`);
    if (childOf(shape, 'solidFill')) continue;
    const color = childOf(shape, 'noFill') ? TRANSPARENT : automaticColor(index, count, style);
    const fill = elementFrom(`<a:solidFill>${color}</a:solidFill>`);
    const main = shape.querySelector(':scope > gradFill gs > *, :scope > pattFill > fgClr > *');
    if (main) fill.replaceChildren(main.cloneNode(true));
    shape.append(fill);
    part.append(shape);
  }
}

/**
 * Of each eight styles of charts, the last six have shades of one accent of the theme, from dark to light. The others
 * take all accents in turn, and shades of them when there are more parts than accents.
 */
function automaticColor(index: number, count: number, style: number): string {
  // The styles of newer versions are the same ones, counted from 101.
  const single = (((style % 100) - 1) % 8) - 1;
  const accents = single > 0 ? 1 : ACCENT_COUNT;
  const change = (1.4 * (Math.floor(index / accents) + 1)) / (Math.ceil(count / accents) + 1) - 0.7;
  const shade = `<a:${change < 0 ? 'shade' : 'tint'} val="${100_000 * (1 - Math.abs(change))}"/>`;
  return `<a:schemeClr val="accent${single > 0 ? single : (index % accents) + 1}">${shade}</a:schemeClr>`;
}
