import { type DrawnElements, NOTHING_DRAWN } from './drawn-page.ts';

/** Of one part of the outline. */
const MAX_NODES = 2000;
const MAX_CHARACTERS = 80_000;
const MAX_LINE_CHARACTERS = 79_000;
const MAX_INDENT_LEVELS = 12;

/** Elements with these roles always get references. */
const INTERACTIVE_ROLES = new Set([
  ...['button', 'checkbox', 'combobox', 'gridcell', 'link', 'listbox', 'menuitem', 'menuitemcheckbox', 'menuitemradio'],
  ...['option', 'radio', 'searchbox', 'slider', 'spinbutton', 'switch', 'tab', 'textbox', 'treeitem'],
]);
/** The page itself, and boxes without a meaning: they take the focus for reasons of their own. */
const CONTAINER_ROLES = new Set(['RootWebArea', 'generic']);
const LABEL = 'LabelText';
/** Written even without a name. */
const CONTENT_ROLES = new Set([
  ...['alert', 'article', 'cell', 'columnheader', 'heading', 'img', 'listitem', 'paragraph', 'rowheader', 'status'],
  ...['Iframe', 'StaticText'],
]);
const STATES = new Set(['checked', 'disabled', 'expanded', 'focused', 'level', 'pressed', 'required', 'selected']);
/** Where the mouse pointer shows that a click does something, these get a reference too. */
const CLICKABLE_CONTENT = new Set(['StaticText', 'image']);
/** Without a text, their classes often tell what they do: "icon-delete". */
const OFTEN_ICONS = new Set(['button', 'generic', 'image', 'link']);
const MAX_CLASS_CHARACTERS = 80;
/** The engine repeats every text once more for each line that it fills. */
const LINE_OF_TEXT = 'InlineTextBox';

interface AxValue {
  value?: unknown;
  relatedNodes?: { backendDOMNodeId?: number }[];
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
  parentId?: string;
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
  /** The outline goes on after the text, whose last line then says where. */
  truncated: boolean;
}

export interface PageOutline {
  snapshot: PageSnapshot;
  references: Map<string, ElementReference>;
  /** The first line of the whole outline that contains a text, from 1; 0 when there is none. */
  lineOf(text: string): number;
}

/**
 * Writes a page's accessibility tree as indented text, with a reference behind each interactive element. A long page is
 * read in parts, each from a given line.
 * @param drawn What the accessibility tree does not tell.
 */
export function outlineOf(
  nodes: AxNode[],
  snapshotVersion: number,
  fromLine = 1,
  drawn: DrawnElements = NOTHING_DRAWN,
): PageOutline {
  const references = new Map<string, ElementReference>();
  const written: AxNode[] = [];
  const isWritten = writtenNodes(nodes, drawn);
  const clickableElementOf = clickableElements(nodes, isWritten, drawn.underPointer);
  const listeners = listeningElements(nodes, isWritten, drawn);
  const lines: string[] = [];
  let length = 0;
  let nodesRead = 0;
  let nextLine = 0;
  for (const { node, depth } of inDocumentOrder(nodes)) {
    if (written.length + 1 >= fromLine) nodesRead += 1;
    const kind = isWritten(node);
    const listener = listeners.get(node);
    if (!kind && listener === undefined) continue;
    written.push(node);
    const backendNodeId = kind === 'control' ? node.backendDOMNodeId : (clickableElementOf(node) ?? listener);
    let ref = '';
    if (backendNodeId !== undefined) {
      ref = `e_${snapshotVersion}_${references.size + 1}`;
      references.set(ref, { backendNodeId, role: textOf(node.role), name: textOf(node.name), snapshotVersion });
    }
    if (written.length < fromLine || nextLine > 0) continue;
    const indent = '  '.repeat(Math.min(depth, MAX_INDENT_LEVELS));
    const line = `${indent}${describe(node, drawn).slice(0, MAX_LINE_CHARACTERS)}${ref && ` [ref=${ref}]`}`;
    length += line.length + 1;
    if (nodesRead > MAX_NODES || length > MAX_CHARACTERS) nextLine = written.length;
    else lines.push(line);
  }
  if (nextLine > 0) lines.push(readOnFrom(nextLine));
  const text = lines.join('\n') || '(page has no accessible content)';
  const snapshot = { snapshotVersion, text, elementCount: references.size, truncated: nextLine > 0 };
  return { snapshot, references, lineOf: (wanted) => written.findIndex((node) => contains(node, wanted)) + 1 };
}

/** The last line of a part of an outline. */
export function readOnFrom(line: number): string {
  return `... the page goes on: call snapshot with fromLine ${line} ...`;
}

type Kind = 'control' | 'content' | null;

/** Tells for a node whether it has a line, and whether the agent can act on it. */
function writtenNodes(nodes: AxNode[], { frames }: DrawnElements): (node: AxNode) => Kind {
  const labelsOfControls = new Set(
    nodes
      .flatMap(({ properties = [] }) => properties.find(({ name }) => name === 'labelledby')?.value?.relatedNodes ?? [])
      .map(({ backendDOMNodeId }) => backendDOMNodeId),
  );
  return (node) => {
    if (node.ignored) return null;
    const role = textOf(node.role);
    const has = (property: string) => node.properties?.some(({ name, value }) => name === property && value?.value);
    const isControl =
      INTERACTIVE_ROLES.has(role) ||
      frames.get(node.backendDOMNodeId ?? -1)?.isEditor ||
      (has('focusable') && (!CONTAINER_ROLES.has(role) || has('editable'))) ||
      // The label of a field that is not shown stands for it: the user clicks it to tick a box or to choose a file.
      (role === LABEL && !labelsOfControls.has(node.backendDOMNodeId));
    if (isControl && node.backendDOMNodeId !== undefined) return 'control';
    return CONTENT_ROLES.has(role) || (textOf(node.name) && role !== 'generic') ? 'content' : null;
  };
}

/**
 * Finds the element to click for a text or a picture. Many pages build buttons, rows and tick boxes from plain boxes
 * that have no role and take no focus.
 */
function clickableElements(
  nodes: AxNode[],
  isWritten: (node: AxNode) => Kind,
  underPointer: ReadonlySet<number>,
): (node: AxNode) => number | undefined {
  const byId = new Map(nodes.map((node) => [node.nodeId, node]));
  const parentOf = ({ parentId }: AxNode) => (parentId === undefined ? undefined : byId.get(parentId));
  const isUnderPointer = (node?: AxNode) => underPointer.has(node?.backendDOMNodeId ?? -1);
  return (node) => {
    const role = textOf(node.role);
    if (!CLICKABLE_CONTENT.has(role)) return undefined;
    const element = role === 'StaticText' ? parentOf(node) : node;
    let box = element;
    // A part of a control needs no reference of its own.
    while (box && isUnderPointer(box) && isWritten(box) !== 'control') box = parentOf(box);
    return isUnderPointer(box) ? undefined : isUnderPointer(element) ? element?.backendDOMNodeId : undefined;
  };
}

/**
 * Finds the elements that have a listener for clicks, but neither a role nor the hand as the mouse pointer to show it,
 * and those without any text. Gives for each the node whose line gets the reference. An element with more than one text
 * or with a control inside is a part of the page that only passes the clicks on.
 */
function listeningElements(
  nodes: AxNode[],
  isWritten: (node: AxNode) => Kind,
  { listening, underPointer }: DrawnElements,
): Map<AxNode, number> {
  const found = new Map<AxNode, number>();
  if (listening.size === 0) return found;
  const byId = new Map(nodes.map((node) => [node.nodeId, node]));
  const isListening = (node: AxNode) => listening.has(node.backendDOMNodeId ?? -1);
  const isText = (node: AxNode) =>
    CLICKABLE_CONTENT.has(textOf(node.role)) && isWritten(node) !== null && textOf(node.name) !== '';
  const inOrder = [...inDocumentOrder(nodes)].map(({ node }) => node);
  const partsOfControls = new Set<AxNode>();
  for (const node of inOrder) {
    const parent = byId.get(node.parentId ?? '');
    if (parent && (isOneControl(parent) || partsOfControls.has(parent))) partsOfControls.add(node);
  }
  /** The only text in each element, if any; null for an element that only passes the clicks on. */
  const textIn = new Map<AxNode, AxNode | null | undefined>();
  // From the end, so that the children come before their parents.
  for (const node of inOrder.reverse()) {
    const children = (node.childIds ?? []).flatMap((id) => byId.get(id) ?? []);
    const texts = children
      .filter(({ role }) => role?.value !== 'ListMarker')
      .map((child) => {
        const text = isText(child) ? child : textIn.get(child);
        // An icon may have a listener as well as the entry around it.
        return isWritten(child) === 'control' || (text && isListening(child)) ? null : text;
      })
      .filter((text) => text !== undefined);
    const text = texts.length > 1 ? null : texts[0];
    textIn.set(node, text);

    const { backendDOMNodeId: id, role } = node;
    if (id === undefined || !isListening(node) || node.ignored || role?.value === 'RootWebArea') continue;
    if (text === null || isWritten(node) === 'control' || partsOfControls.has(node)) continue;
    // The hand over a text is enough for a reference.
    if (!text || !underPointer.has(id)) found.set(isWritten(node) ? node : (text ?? node), id);
  }
  return found;
}

/** Not a region or a dialog that can have the focus, nor an entry of a tree, which has an arrow of its own. */
function isOneControl({ role }: AxNode): boolean {
  const name = textOf(role);
  return name === LABEL || (INTERACTIVE_ROLES.has(name) && name !== 'treeitem' && name !== 'gridcell');
}

/** The engine lists the nodes level by level: cut in that order, a large page would lose all its text. */
function* inDocumentOrder(nodes: AxNode[]): Generator<{ node: AxNode; depth: number }> {
  const unvisited = new Map(nodes.map((node) => [node.nodeId, node]));
  const children = new Set(nodes.flatMap((node) => node.childIds ?? []));
  const roots = nodes.filter((node) => !children.has(node.nodeId));
  const waiting = (roots.length > 0 ? roots : nodes).map(({ nodeId }) => ({ nodeId, depth: 0 })).reverse();
  for (let next = waiting.pop(); next; next = waiting.pop()) {
    const { nodeId, depth } = next;
    const node = unvisited.get(nodeId);
    if (!node || node.role?.value === LINE_OF_TEXT) continue;
    unvisited.delete(nodeId);
    yield { node, depth };
    for (const childId of node.childIds?.toReversed() ?? []) waiting.push({ nodeId: childId, depth: depth + 1 });
  }
}

function contains(node: AxNode, text: string): boolean {
  return [node.name, node.value, node.description].some((field) => textOf(field).includes(text));
}

function describe(node: AxNode, { frames, classes }: DrawnElements): string {
  const id = node.backendDOMNodeId ?? -1;
  const isNameless = ![node.name, node.value, node.description].some(textOf);
  const className = isNameless && OFTEN_ICONS.has(textOf(node.role)) && classes.get(id)?.slice(0, MAX_CLASS_CHARACTERS);
  const quoted = (label: string, value?: AxValue) => textOf(value) && `${label}${JSON.stringify(textOf(value))}`;
  const states = (node.properties ?? [])
    .filter(({ name }) => STATES.has(name))
    .map(({ name, value }) => `${name}=${textOf(value)}`);
  return [
    textOf(node.role) || 'node',
    quoted('', node.name),
    quoted('value=', node.value),
    quoted('address=', { value: frames.get(id)?.address }),
    quoted('class=', { value: className || undefined }),
    quoted('description=', node.description),
    states.length > 0 && `(${states.join(', ')})`,
  ]
    .filter(Boolean)
    .join(' ');
}

function textOf(field: AxValue | undefined): string {
  return String(field?.value ?? '').trim();
}
