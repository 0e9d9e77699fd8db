/* What a dialog's page is started with, and what it calls in the host. Both sides import this file. */

export interface MessageContent {
  type: 'message';
  kind: 'information' | 'warning' | 'error';
  message: string;
  detail: string;
  /** The text to begin with, when the box asks for one. */
  input: string | null;
  buttons: string[];
  defaultButton: number;
  cancelButton: number;
}

export type ChooserMode = 'file' | 'files' | 'folder' | 'save';

export interface ChooserContent {
  type: 'chooser';
  mode: ChooserMode;
  language: Language;
  folder: string;
  /** The name that a file to be saved is offered under. */
  name: string;
  filters: { name: string; extensions: string[] }[];
  canCreateFolder: boolean;
  places: { name: PlaceName; path: string }[];
}

export type Language = 'zh' | 'en';
type PlaceName = 'home' | 'desktop' | 'documents' | 'downloads' | 'computer';

export interface FolderEntry {
  name: string;
  isFolder: boolean;
  size: number;
  modifiedAt: number;
}

export interface FolderListing {
  path: string;
  entries: FolderEntry[];
}

export interface Refusal {
  problem: 'missing' | 'denied' | 'notFolder' | 'notFile' | 'exists' | 'badName';
}

/** A name may be a whole path, as the user can type one. */
export interface NameInFolder {
  folder: string;
  name: string;
}

export interface Choice {
  folder: string;
  names: string[];
  /** The extension that is added to the name of a saved file without one. */
  extension?: string;
  mayReplace: boolean;
}

/** `enter`: a folder was named where a file is wanted. */
export type Verdict = { paths: string[] } | { enter: string } | Refusal;

export interface DialogCalls {
  fitDialog(height: number): void;
  /** `input` is "" in a box that asks for no text. */
  pressButton(press: { index: number; input: string }): void;
  cancelDialog(nothing: null): void;
  listFolder(place: NameInFolder): FolderListing | Refusal;
  createFolder(place: NameInFolder): FolderListing | Refusal;
  /** A choice that can be taken ends the dialog. */
  choose(choice: Choice): Verdict;
}
