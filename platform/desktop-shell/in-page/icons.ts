/**
 * Builds small SVG icons from a table of path data, drawn on a field of 24 by 24. The shared
 * outlines are complete subpaths, so further strokes that begin with an absolute M can simply be
 * appended.
 */
const FOLDER = 'M5 4h4l2.5 3H19a2 2 0 0 1 2 2v9a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2V6a2 2 0 0 1 2-2z';
const FILE = 'M14 3H7a2 2 0 0 0-2 2v14a2 2 0 0 0 2 2h10a2 2 0 0 0 2-2V8zM14 3v5h5';
const CIRCLE = 'M12 2a10 10 0 1 0 0 20 10 10 0 0 0 0-20z';

/**
 * The keys are also the type of icon()'s argument, so a new icon needs no more than an entry here.
 */
const PATHS = {
  folder: FOLDER,
  newFolder: `${FOLDER}M12 10.5v6M9 13.5h6`,
  file: FILE,
  up: 'M12 19V5M5 12l7-7 7 7',
  home: 'M3 10.5 12 3l9 7.5V19a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2zM9 21v-8h6v8',
  desktop: 'M4 4h16a2 2 0 0 1 2 2v9a2 2 0 0 1-2 2H4a2 2 0 0 1-2-2V6a2 2 0 0 1 2-2zM8 21h8M12 17v4',
  documents: `${FILE}M9 13h6M9 17h6`,
  downloads: 'M12 3v12M7 10l5 5 5-5M4 16v3a2 2 0 0 0 2 2h12a2 2 0 0 0 2-2v-3',
  computer: 'M2 13l3.5-8h13L22 13v5a2 2 0 0 1-2 2H4a2 2 0 0 1-2-2zM2 13h20M6 16.5h.01M10 16.5h.01',
  information: `${CIRCLE}M12 16v-4M12 8h.01`,
  warning: 'M10.3 4 2.3 18a2 2 0 0 0 1.7 3h16a2 2 0 0 0 1.7-3l-8-14a2 2 0 0 0-3.4 0zM12 9v4M12 17h.01',
  error: `${CIRCLE}M15 9l-6 6M9 9l6 6`,
};

const SVG = 'http://www.w3.org/2000/svg';

export function icon(name: keyof typeof PATHS): SVGElement {
  // SVG elements need their namespace; createElement would make an unknown HTML element that draws
  // nothing.
  const svg = document.createElementNS(SVG, 'svg');
  svg.setAttribute('viewBox', '0 0 24 24');
  svg.setAttribute('class', `icon ${name}`);
  svg.ariaHidden = 'true';
  // appendChild returns the new path, which then gets its data.
  svg.appendChild(document.createElementNS(SVG, 'path')).setAttribute('d', PATHS[name]);
  return svg;
}
