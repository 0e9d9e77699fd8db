import {
  type ClipboardEvent,
  type KeyboardEvent,
  type MouseEvent,
  useEffect,
  useEffectEvent,
  useId,
  useLayoutEffect,
  useRef,
  useState,
  useSyncExternalStore,
} from 'react';
import { cn } from '../../shell/base/class-names.ts';
import { isComposing } from '../../shell/base/composition.ts';
import { pathBaseName, resolveAgainstBase } from '../../shell/base/local-paths.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { useWindowEvent } from '../../shell/base/use-window-event.ts';
import { hasOpenLayer } from '../../shell/kit/escape.ts';
import type { SlashCommand } from '../model/prompt/suggestions.ts';
import { isEscapeForRequest } from '../requests/request-card.tsx';
import { skipCaretStop } from './chip-caret.ts';
import { createMentionChip } from './chips.ts';
import { copiedContent, copyWithChips } from './copied-content.ts';
import type { Drafts } from './drafts.ts';
import type { ChangeKind, EditorField } from './editor-field.ts';
import { installPlaceholderStyle } from './editor-placeholder.ts';
import { CARET_STOP, CHIP_CHARACTER, contentOf, NO_BREAK_SPACE } from './field-content.ts';
import { deleteTemporaryFile, withAttachmentChips } from './file-blocks.ts';
import { CommandList, FileMentionList, optionId } from './mention-lists.tsx';
import { textAndPictures } from './pasted-drawing.ts';
import { useCommandSuggestions, useFileSuggestions } from './use-suggestions.ts';

/** Every key lays the whole text out again; far beyond this length the page stops answering. */
const MAX_CHARACTERS = 200_000;
/** No path is longer, and the search for "@" need not go through a long text on every key. */
const MAX_QUERY_LENGTH = 256;
/** A search that takes longer, such as on a network drive that is away, no longer holds back the Enter key. */
const MAX_SEARCH_WAIT_MS = 10_000;

const COMMAND = new RegExp(`^/([^\\s${CHIP_CHARACTER}]*)$`);
const MENTION = new RegExp(`(\\w?)@([^\\s${CHIP_CHARACTER}]*)$`);

export interface EditorSources {
  /** Resolves to paths that are absolute or relative to the workspace root. */
  searchFiles?(query: string): Promise<readonly string[]>;
  /** Without this, "/" opens no list. */
  listCommands?(): Promise<readonly SlashCommand[]>;
  /** The base of relative paths, and the folder in which pasted files are stored. */
  workspaceRoot?: string;
  recentFiles?: readonly string[];
  /** They own the fields of all sessions. */
  drafts: Drafts;
}

interface MentionEditorProps extends EditorSources {
  /** Null for the first prompt of a new session. */
  sessionId: string | null;
  onSubmit(): void;
  onAbort?(): void;
  placeholder?: string;
  disabled?: boolean;
  className?: string;
  onPasteFiles?(files: File[]): void;
  /** A pasted or dropped text was left out; the message says why. */
  onTextRefused(message: string): void;
}

/**
 * Shows the field of a session, with lists for "@" and "/". The browser owns its content, so a key renders nothing unless
 * it changes a list. The lists open above the nearest positioned ancestor.
 */
export function MentionEditor(props: MentionEditorProps) {
  const { sessionId, drafts, disabled = false, workspaceRoot, listCommands } = props;
  const { t } = useTranslation();
  const listId = useId();
  const holder = useRef<HTMLDivElement>(null);
  const field = drafts.fieldOf(sessionId);
  const empty = useSyncExternalStore(field.subscribe, () => field.isEmpty);
  // Null while the list is closed.
  const [commandQuery, setCommandQuery] = useState<string | null>(null);
  const [fileQuery, setFileQuery] = useState<string | null>(null);
  const [inWord, setInWord] = useState(false);

  const commands = useCommandSuggestions(commandQuery, listCommands, workspaceRoot);
  const files = useFileSuggestions(fileQuery, props.searchFiles, props.recentFiles);
  const entries = commandQuery === null ? files.items : commands;
  // The first entry is active until the user moves within these very entries. None is after an "@" inside a word, which
  // may belong to a package's version or to an address: Enter then sends the prompt.
  const [moved, setMoved] = useState({ entries, index: 0, query: fileQuery });
  const active = moved.entries === entries ? moved.index : inWord && moved.query !== fileQuery ? -1 : 0;
  const activate = (index: number) => index !== active && setMoved({ entries, index, query: fileQuery });

  // The first press of Enter during a search for files. What the key does then depends on what is found.
  const waitingEnter = useRef<{ query: string; since: number } | null>(null);
  const answerEnter = useEffectEvent(() => {
    const isMeant = waitingEnter.current !== null && waitingEnter.current.query === fileQuery;
    waitingEnter.current = null;
    if (!isMeant) return;
    if (entries.length > 0) pick(0);
    else props.onSubmit();
  });
  useEffect(() => {
    if (!files.searching) answerEnter();
  }, [files.searching]);

  function waitsForFiles(): boolean {
    if (fileQuery === null || !files.searching || inWord) return false;
    if (waitingEnter.current?.query !== fileQuery) waitingEnter.current = { query: fileQuery, since: Date.now() };
    return Date.now() - waitingEnter.current.since < MAX_SEARCH_WAIT_MS;
  }

  function closeLists() {
    setCommandQuery(null);
    setFileQuery(null);
  }

  // Else the Enter key, which is about to pick an entry, would send the prompt.
  const followChange = useEffectEvent((kind: ChangeKind) => {
    if (kind === 'edited') closeLists();
    else if (kind === 'late' && (commandQuery !== null || fileQuery !== null)) updateLists();
  });
  useLayoutEffect(() => {
    if (!holder.current) return;
    installPlaceholderStyle();
    drafts.show(field, holder.current);
    const unsubscribe = field.subscribe((kind) => followChange(kind));
    return () => {
      unsubscribe();
      drafts.hide(field);
    };
  }, [field, drafts]);
  useWindowEvent('composer:prefill', (text) => {
    if (text && !disabled) drafts.replace(sessionId, withAttachmentChips(text));
  });

  function step(direction: 'undo' | 'redo') {
    field.step(direction);
    drafts.noteUndo(sessionId);
  }

  // React's own beforeinput event has no input type and does not come for deletions.
  const beforeInput = useEffectEvent((event: InputEvent) => {
    const { inputType } = event;
    if (inputType === 'historyUndo' || inputType === 'historyRedo') {
      event.preventDefault();
      step(inputType === 'historyUndo' ? 'undo' : 'redo');
    } else if (inputType === 'insertFromDrop' && !fits(event.data ?? event.dataTransfer?.getData('text/plain') ?? '')) {
      event.preventDefault();
    } else field.beforeInput(event);
  });
  useEffect(() => {
    const listener = (event: InputEvent) => beforeInput(event);
    field.root.addEventListener('beforeinput', listener);
    return () => field.root.removeEventListener('beforeinput', listener);
  }, [field]);

  function fits(text: string): boolean {
    const { start, end } = field.selection;
    if (field.outline.length - (end - start) + text.length <= MAX_CHARACTERS) return true;
    props.onTextRefused(t('editor.textTooLong', { limit: MAX_CHARACTERS.toLocaleString('en') }));
    return false;
  }

  function updateLists() {
    const command = listCommands ? (COMMAND.exec(field.outline)?.[1] ?? null) : null;
    const mention = command === null ? mentionBeforeCaret(field) : null;
    setCommandQuery(command);
    setFileQuery(mention?.query ?? null);
    setInWord(mention?.inWord ?? false);
  }

  function input(event: InputEvent) {
    field.afterInput(event);
    // The letters of an unfinished composition are not what the user is looking for.
    if (!event.isComposing) updateLists();
  }

  function pick(index: number) {
    const entry = entries[index];
    if (!entry) return;
    if ('name' in entry) return field.replaceAll(`/${entry.name} `);
    const { end } = field.selection;
    const mention = mentionBeforeCaret(field);
    const chip = createMentionChip('file', resolveAgainstBase(entry.value, workspaceRoot), pathBaseName(entry.value));
    field.replace({ start: mention ? end - mention.query.length - 1 : end, end }, chip, NO_BREAK_SPACE);
  }

  /** What a key does here; nothing for a key that is left to the browser. */
  function actionOf(event: KeyboardEvent): (() => void) | undefined {
    const { key, shiftKey, repeat } = event;
    const direction = historyDirectionOf(event);
    if (direction) return () => step(direction);
    if (entries.length > 0) {
      if (key === 'ArrowDown') return () => activate((active + 1) % entries.length);
      if (key === 'ArrowUp') return () => activate((Math.max(active, 0) + entries.length - 1) % entries.length);
      if (((key === 'Enter' && active >= 0) || key === 'Tab') && !shiftKey) return () => pick(Math.max(active, 0));
    }
    // A list can be open without entries: while it is loaded, and when nothing fits.
    if (key === 'Escape' && (commandQuery !== null || fileQuery !== null)) return closeLists;
    // A key that is held must not also send the draft that comes back after a prompt.
    if (key === 'Enter' && !shiftKey) return () => repeat || waitsForFiles() || props.onSubmit();
    // An open layer, such as the search bar, or a question closes before Escape stops the run.
    if (key === 'Escape') return hasOpenLayer() || isEscapeForRequest() ? undefined : props.onAbort;
    return undefined;
  }

  function keyDown(event: KeyboardEvent<HTMLElement>) {
    if (isComposing(event)) return;
    if (event.key !== 'Enter') waitingEnter.current = null;
    field.leaveChip();
    if (event.key === 'ArrowLeft') skipCaretStop(field.root, 'backward', event.shiftKey);
    if (event.key === 'ArrowRight') skipCaretStop(field.root, 'forward', event.shiftKey);
    const action = actionOf(event);
    if (!action) return;
    event.preventDefault();
    action();
  }

  /** An open list follows the caret, and closes when the caret leaves its word. */
  function caretMoved() {
    field.leaveChip();
    if (fileQuery !== null) updateLists();
  }

  /**
   * The browser would copy only the names of chips. It would also add HTML, from which many editors of web pages drop
   * the line breaks.
   */
  function copy(event: ClipboardEvent) {
    const text = copyWithChips(field.copySelected());
    if (!text) return;
    event.preventDefault();
    event.clipboardData.setData('text/plain', text);
    if (event.type === 'cut' && !disabled) field.replace(field.selection);
  }

  function paste(event: ClipboardEvent) {
    event.preventDefault();
    if (disabled) return;
    const { clipboardData } = event;
    const { text, pictures } = textAndPictures(clipboardData);
    if (text !== '' && fits(text)) {
      const plain = text.replace(/\r\n?/g, '\n').replaceAll(CARET_STOP, '');
      field.replace(field.selection, ...contentOf(copiedContent(plain) ?? [plain]));
      updateLists();
    }
    const files = [...pictures, ...clipboardData.files];
    if (files.length > 0) props.onPasteFiles?.(files);
  }

  function click({ target }: MouseEvent) {
    if (disabled || !(target instanceof Element)) return;
    const chip = target.closest<HTMLElement>('[data-mention-kind]');
    if (!chip || !target.closest('[data-chip-remove]')) return caretMoved();
    field.removeChips([chip]);
    field.focus();
    const { mentionTemp, mentionPreviewUrl } = chip.dataset;
    if (mentionTemp || mentionPreviewUrl) field.forgetChip(chip);
    if (mentionPreviewUrl) URL.revokeObjectURL(mentionPreviewUrl);
    deleteTemporaryFile(chip);
  }

  const placeholder = props.placeholder ?? t('session.inputPlaceholder');
  const list = { id: listId, active, onActivate: activate, onPick: pick };
  const look = cn(
    'wrap-break-word max-h-50 min-h-6 overflow-y-auto whitespace-pre-wrap text-ui leading-6 outline-none',
    // Also while it is disabled: a prompt that can no longer be sent here can be copied.
    'select-text',
    empty && 'empty-editor',
    disabled ? 'text-ink-3' : 'cursor-text',
    props.className,
  );
  useLayoutEffect(() =>
    setAttributes(field.root, {
      role: 'textbox',
      tabindex: disabled ? '-1' : '0',
      contenteditable: disabled ? 'false' : 'plaintext-only',
      spellcheck: 'false',
      class: look,
      'data-placeholder': placeholder,
      'aria-multiline': 'true',
      'aria-label': t('editor.label'),
      'aria-placeholder': placeholder,
      'aria-disabled': String(disabled),
      'aria-autocomplete': 'list',
      'aria-controls': entries.length > 0 ? listId : null,
      'aria-activedescendant': entries[active] ? optionId(listId, active) : null,
    }),
  );
  return (
    <>
      {commands.length > 0 && <CommandList list={list} commands={commands} />}
      {fileQuery !== null && <FileMentionList list={list} query={fileQuery} {...files} />}
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the events come from the field in it. */}
      <div
        ref={holder}
        onInput={(event) => input(event.nativeEvent)}
        onCompositionStart={() => field.recordStep()}
        onCompositionEnd={() => {
          field.afterComposition();
          updateLists();
        }}
        onKeyDown={keyDown}
        onKeyUp={(event) => !isComposing(event) && caretMoved()}
        onCopy={copy}
        onCut={copy}
        onPaste={paste}
        onClick={click}
        onDragStart={(event) => {
          // The browser would move only the names of files, and no pictures.
          if (copyWithChips(field.copySelected())) event.preventDefault();
        }}
        onDrop={() => field.forgetSelection()}
        onFocus={() => field.restoreSelection()}
        onBlur={() => {
          field.saveSelection();
          closeLists();
        }}
      />
    </>
  );
}

function setAttributes(element: Element, attributes: Record<string, string | null>): void {
  for (const [name, value] of Object.entries(attributes)) {
    if (value === null) element.removeAttribute(name);
    else if (element.getAttribute(name) !== value) element.setAttribute(name, value);
  }
}

/** The "@" in the word that ends at the caret, and what follows it; null when that word has none. */
function mentionBeforeCaret(field: EditorField): { query: string; inWord: boolean } | null {
  const { outline } = field;
  if (!outline.includes('@')) return null;
  const { end } = field.selection;
  const [match, letter, query = ''] = MENTION.exec(outline.slice(Math.max(0, end - MAX_QUERY_LENGTH), end)) ?? [];
  // Chinese is written without spaces, so only other letters and digits make a word with the "@".
  return match === undefined ? null : { query, inWord: letter !== '' };
}

function historyDirectionOf({ key, ctrlKey, metaKey, altKey, shiftKey }: KeyboardEvent): 'undo' | 'redo' | null {
  if (!(ctrlKey || metaKey) || altKey) return null;
  if (key.toLowerCase() === 'z') return shiftKey ? 'redo' : 'undo';
  return ctrlKey && key.toLowerCase() === 'y' ? 'redo' : null;
}
