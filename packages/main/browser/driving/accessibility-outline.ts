const MAX_NODES = 2000;
const MAX_CHARACTERS = 80_000;
const MAX_INDENT_LEVELS = 12;

/** Only elements with these roles get references. */
const INTERACTIVE_ROLES = new Set([
  ...['button', 'checkbox', 'combobox', 'link', 'listbox', 'menuitem', 'option', 'radio', 'searchbox', 'slider'],
  ...['spinbutton', 'switch', 'tab', 'textbox', 'treeitem'],
]);
/** Written even without a name. */
const CONTENT_ROLES = new Set([
  ...['alert', 'article', 'cell', 'columnheader', 'heading', 'img', 'listitem', 'paragraph', 'rowheader', 'status'],
  'StaticText',
]);
const STATES = new Set(['checked', 'disabled', 'expanded', 'focused', 'level', 'pressed', 'required', 'selected']);
/** The engine repeats every text once more for each line that it fills. */
const LINE_OF_TEXT = 'InlineTextBox';

interface AxValue {
  value?: unknown;
}

/** A node of the protocol's accessibility tree. */
export interface AxNode {
  nodeId: string;
  ignored?: boolean;
  role?: AxValue;
  name?: AxValue;
  value?: AxValue;
  description?: AxValue;
  properties?: { name: string; value?: AxValue }[];
  childIds?: string[];
  backendDOMNodeId?: number;
}

export interface ElementReference {
  backendNodeId: number;
  role: string;
  name: string;
  snapshotVersion: number;
}

export interface PageSnapshot {
  snapshotVersion: number;
  text: string;
  elementCount: number;
  truncated: boolean;
}

/** Writes a page's accessibility tree as indented text, with a reference behind each interactive element. */
export function outlineOf(
  nodes: AxNode[],
  snapshotVersion: number,
): { snapshot: PageSnapshot; references: Map<string, ElementReference> } {
  const references = new Map<string, ElementReference>();
  const ordered = inDocumentOrder(nodes);
  let text = '';
  let truncated = ordered.length > MAX_NODES;
  for (const { node, depth } of ordered.slice(0, MAX_NODES)) {
    if (text.length >= MAX_CHARACTERS) {
      truncated = true;
      break;
    }
    if (node.ignored) continue;
    const role = textOf(node.role);
    const name = textOf(node.name);
    const backendNodeId = INTERACTIVE_ROLES.has(role) ? node.backendDOMNodeId : undefined;
    if (backendNodeId === undefined && !CONTENT_ROLES.has(role) && (!name || role === 'generic')) continue;
    text += `${text && '\n'}${'  '.repeat(Math.min(depth, MAX_INDENT_LEVELS))}${describe(node)}`;
    if (backendNodeId === undefined) continue;
    const ref = `e_${snapshotVersion}_${references.size + 1}`;
    references.set(ref, { backendNodeId, role, name, snapshotVersion });
    text += ` [ref=${ref}]`;
  }
  truncated ||= text.length > MAX_CHARACTERS;
  if (truncated) text = `${text.slice(0, MAX_CHARACTERS)}\n... snapshot truncated ...`;
  text ||= '(page has no accessible content)';
  return { snapshot: { snapshotVersion, text, elementCount: references.size, truncated }, references };
}

/** The engine lists the nodes level by level: cut in that order, a large page would lose all its text. */
function inDocumentOrder(nodes: AxNode[]): { node: AxNode; depth: number }[] {
  const unvisited = new Map(nodes.map((node) => [node.nodeId, node]));
  const children = new Set(nodes.flatMap((node) => node.childIds ?? []));
  const roots = nodes.filter((node) => !children.has(node.nodeId));
  const ordered: { node: AxNode; depth: number }[] = [];
  const visit = (nodeId: string, depth: number) => {
    const node = unvisited.get(nodeId);
    if (!node || node.role?.value === LINE_OF_TEXT || ordered.length > MAX_NODES) return;
    unvisited.delete(nodeId);
    ordered.push({ node, depth });
    for (const childId of node.childIds ?? []) visit(childId, depth + 1);
  };
  for (const { nodeId } of roots.length > 0 ? roots : nodes) visit(nodeId, 0);
  return ordered;
}

function describe(node: AxNode): string {
  const quoted = (label: string, value?: AxValue) => textOf(value) && `${label}${JSON.stringify(textOf(value))}`;
  const states = (node.properties ?? [])
    .filter(({ name }) => STATES.has(name))
    .map(({ name, value }) => `${name}=${textOf(value)}`);
  return [
    textOf(node.role) || 'node',
    quoted('', node.name),
    quoted('value=', node.value),
    quoted('description=', node.description),
    states.length > 0 && `(${states.join(', ')})`,
  ]
    .filter(Boolean)
    .join(' ');
}

function textOf(field: AxValue | undefined): string {
  return String(field?.value ?? '').trim();
}
