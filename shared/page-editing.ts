/* The records of editing a workspace's HTML page in a tab of the built-in browser. */

export const editableStyleProperties = [
  'color',
  'backgroundColor',
  'fontFamily',
  'fontSize',
  'fontWeight',
  'lineHeight',
  'letterSpacing',
  'padding',
  'borderRadius',
] as const;

export type EditableStyleProperty = (typeof editableStyleProperties)[number];
export type EditStyle = Record<EditableStyleProperty, string>;

/** The length in characters. */
export const EDIT_LIMITS = {
  selector: 2048,
  tagName: 40,
  label: 160,
  text: 10_000,
  address: 4096,
  html: 200_000,
  fontFamily: 200,
} as const;

/** The failures that the pages distinguish. */
export const EDIT_FAILURES = {
  tabNotFound: 'Browser tab not found',
  sessionExpired: 'Edit session has expired',
  pageLeft: 'The page is no longer an editable workspace HTML file',
  changedOutside: 'The HTML file changed outside the editor. Reload before saving.',
  cannotSerialize: 'Failed to serialize HTML',
} as const;

export type EditEligibility =
  | { editable: true; filePath: string }
  | { editable: false; reason: 'not-local-html' | 'outside-workspace' | 'unavailable' | 'agent-controlled' };

export interface EditSaveResult {
  sourceHash: string;
  /** An automatic save found nothing to write. */
  skipped?: true;
}

/**
 * A change of one of the file's elements, which is named by its number in the file's order. The `html` is in the file's
 * encoding: a character for each byte, except in UTF-16.
 */
export type FileChange = { element: number } & (
  | { attribute: string; html: string }
  /** Of the `count` pieces of its content, some are replaced. Each child, each word and each space is a piece. */
  | { count: number; from: number; to: number; html: string }
);

/** What the user has changed since the page has read its file. */
export interface FileChanges {
  /** The file as it was then, in Base64. */
  source: string;
  /** Of all its elements, to find out whether the host counts them in the same way. */
  names: string;
  changes: FileChange[];
  /** The page's number of unsaved changes. */
  unsaved: number;
}

/** A picked element. Of the kind "none" when the click hit no text. */
export interface EditElementSelection {
  /** Finds the element again in its page. */
  selector: string;
  kind: 'text' | 'link' | 'image' | 'container' | 'none';
  /** The click hit a text that a script has drawn, so that no edit of it could be saved. */
  notInFile?: true;
  /** The click hit a text whose place in the file is not certain. */
  notCertain?: true;
  tagName: string;
  label: string;
  text: string;
  fields: { text: string; href: string; src: string; alt: string };
  /** Set only for a container. */
  outerHtml: string;
  /** In the page's viewport. */
  position: { x: number; y: number; width: number; height: number };
  /** The computed values. */
  style: EditStyle;
}

export function editStyleOf(read: (property: EditableStyleProperty) => string): EditStyle {
  // Every property has an entry, which `fromEntries` cannot tell the compiler.
  return Object.fromEntries(editableStyleProperties.map((property) => [property, read(property)])) as EditStyle;
}
