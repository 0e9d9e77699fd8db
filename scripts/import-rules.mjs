// The layering rules of the repository, as pure functions over file paths and import specifiers.
import { dirname, join, normalize } from 'node:path';

/** Each package may import itself and the packages listed for it. */
const PACKAGES = {
  shared: [],
  'platform/desktop-shell': ['shared'],
  'platform/agent-server': ['shared'],
  'platform/cloud': ['shared'],
  'packages/main': ['shared', 'platform/desktop-shell'],
  pages: ['shared'],
};

const PACKAGE_NAMES = {
  '@velmor/shared': 'shared',
  '@velmor/main': 'packages/main',
  '@velmor/desktop-shell': 'platform/desktop-shell',
  '@velmor/agent-server': 'platform/agent-server',
  '@velmor/cloud': 'platform/cloud',
};

/** The host's subsystems and their folders. Each may import those before it. */
const HOST_ORDER = {
  core: 'base storage channel log life-cycle windows local-files updater maintenance',
  'agent-config': 'files programs workspaces cloud models writer account model-settings presets repair office chat',
  'agent-server': 'process service events sessions workspaces sharing tasks',
  tools: 'hub skills mcp connectors teams cron',
  browser: 'driving tabs gateway editing boards',
  'digital-employee': 'skills project context store merge-requests learnings delivery feedback runs packaging actions',
};

/**
 * The layers of the pages. Each may import those before it. "model" stands for every subsystem's model folder. A folder
 * that is listed by its path is a layer of its own, apart from the rest of its subsystem.
 */
const PAGE_ORDER = [
  'shell/catalogues',
  'shell/base',
  'shell/host',
  'shell/agent-server',
  'model',
  'shell/kit',
  'shell/state',
  'extensions',
  'conversation',
  'classic-chat',
  'side-panels',
  'work-area',
  'session',
  'digital-employee',
  'settings',
  'classic-chat/tasks',
  'app',
];

/** A subsystem's own top-level files, `register.ts` among them, come after its folders. */
const HOST_LAYERS = Object.entries(HOST_ORDER).flatMap(([subsystem, folders]) => [
  ...folders.split(' ').map((folder) => `${subsystem}/${folder}`),
  subsystem,
]);

/** @typedef {{ file: string, line: number, specifier: string }} Import */

/**
 * @param {Import[]} imports Paths are relative to the repository's root.
 * @returns {string[]} One line for each broken rule.
 */
export function findViolations(imports) {
  const productImports = imports.filter(({ file }) => packageOf(file) !== undefined && !isTestCode(file));
  const violations = productImports.flatMap((each) => {
    const reason = violationOf(each);
    return reason ? [`${each.file}:${each.line} may not import ${each.specifier}: ${reason}`] : [];
  });
  return [...violations, ...findFolderCycles(productImports)];
}

/** @param {Import} each */
function violationOf({ file, specifier }) {
  if (/^pages\/[^/]+\/model\//.test(file) && /^(react|react-dom|antd)(\/|$)/.test(specifier)) {
    return 'a model folder holds no React code';
  }
  const target = targetOf(file, specifier);
  if (target === undefined) return undefined;
  if (isTestCode(target)) return 'only tests may use test code';

  const own = /** @type {keyof typeof PACKAGES} */ (packageOf(file));
  if (!within(target, own)) {
    /** @type {string[]} */
    const allowed = PACKAGES[own];
    return allowed.some((folder) => within(target, folder)) ? undefined : `${own} may not depend on it`;
  }
  if (own === 'packages/main') return orderViolation(HOST_LAYERS, hostLayerOf(file), hostLayerOf(target));
  if (own === 'pages') return orderViolation(PAGE_ORDER, pageLayerOf(file), pageLayerOf(target));
  return undefined;
}

/**
 * A layer is undefined for the files at the package's top, which come after all layers.
 * @param {string[]} order @param {string | undefined} from @param {string | undefined} to
 */
function orderViolation(order, from, to) {
  const unknown = [from, to].find((layer) => layer !== undefined && !order.includes(layer));
  if (unknown) return `${unknown} is missing from the order in scripts/import-rules.mjs`;
  const rank = (/** @type {string | undefined} */ layer) => (layer === undefined ? order.length : order.indexOf(layer));
  return rank(to) > rank(from) ? `${to ?? 'the top level'} comes after ${from}` : undefined;
}

/** @param {string} path */
function hostLayerOf(path) {
  return dirname(path).split('/').slice(2, 4).join('/') || undefined;
}

/** @param {string} path */
function pageLayerOf(path) {
  const [subsystem, folder] = dirname(path).split('/').slice(1);
  if (folder === 'model') return 'model';
  const own = `${subsystem}/${folder}`;
  return subsystem === 'shell' || PAGE_ORDER.includes(own) ? own : subsystem;
}

/**
 * The host's folders have a fixed order, which rules cycles out. The pages' folders within one layer have none.
 * @param {Import[]} imports
 */
function findFolderCycles(imports) {
  /** @type {Map<string, Map<string, string>>} Folder → imported folder → one import that shows it. */
  const edges = new Map();
  for (const { file, line, specifier } of imports) {
    const target = targetOf(file, specifier);
    if (!within(file, 'pages') || target === undefined || !within(target, 'pages')) continue;
    const [from, to] = [pageFolderOf(file), pageFolderOf(target)];
    if (from === to || pageLayerOf(file) !== pageLayerOf(target)) continue;
    edges.set(from, (edges.get(from) ?? new Map()).set(to, `${file}:${line}`));
  }

  /** @type {string[]} */
  const cycles = [];
  const visited = new Set();
  /** @param {string} folder @param {string[]} path */
  const visit = (folder, path) => {
    if (path.includes(folder)) {
      const cycle = [...path.slice(path.indexOf(folder)), folder];
      const places = cycle.slice(1).map((to, index) => edges.get(cycle[index] ?? '')?.get(to));
      cycles.push(`Folders import each other: ${cycle.join(' → ')} (${places.join(', ')})`);
    } else if (!visited.has(folder)) {
      visited.add(folder);
      for (const next of edges.get(folder)?.keys() ?? []) visit(next, [...path, folder]);
    }
  };
  for (const folder of edges.keys()) visit(folder, []);
  return cycles;
}

/** A subsystem's direct folder; the shell's layers count as subsystems. @param {string} path */
function pageFolderOf(path) {
  // A catalogue's index and its parts share one type.
  if (within(path, 'pages/shell/catalogues')) return 'pages/shell/catalogues';
  return dirname(path)
    .split('/')
    .slice(0, within(path, 'pages/shell') ? 4 : 3)
    .join('/');
}

/** @param {string} file @param {string} specifier */
function targetOf(file, specifier) {
  if (specifier.startsWith('.')) return normalize(join(dirname(file), specifier));
  const known = Object.entries(PACKAGE_NAMES).find(([name]) => within(specifier, name));
  return known && specifier.replace(known[0], known[1]);
}

/** @param {string} path */
function packageOf(path) {
  return Object.keys(PACKAGES).find((folder) => within(path, folder));
}

/** Tests drive the program from outside, so they may import whatever they start. @param {string} path */
function isTestCode(path) {
  return /\.(test|bench)\.tsx?$|(^|\/)testing\//.test(path);
}

/** @param {string} path @param {string} folder */
function within(path, folder) {
  return path === folder || path.startsWith(`${folder}/`);
}
