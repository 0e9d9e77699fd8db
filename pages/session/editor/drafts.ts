import type { SelectedModel } from '@velmor/shared/actions/work';
import { fieldsOf } from '@velmor/shared/is-record';
import { createStore } from 'zustand/vanilla';
import { readUnsentText, readUnsentTexts, writeUnsentText } from '../../shell/host/unsent-texts.ts';
import { releaseChipPreviews } from './chips.ts';
import { convertEarlierDrafts } from './earlier-drafts.ts';
import { EditorField } from './editor-field.ts';
import { CHIP_CHARACTER, contentOf, storableContent } from './field-content.ts';

/** Storing a long text takes longer than a key should, so it waits for a pause. */
const STORE_DELAY_MS = 300;
/** The most that a crash may take from somebody who types without such a pause. */
const MAX_UNSTORED_MS = 1000;
/** The place of the text for a new task. */
const NEW = 'new';
const STORED_NAME = 'draft.';

/** What the user has picked for the prompts of a place. */
export interface DraftChoices {
  /** The project that was chosen below the field of a new task. Without it, the selected one counts. */
  workspaceId?: string;
  agent?: string;
  model?: SelectedModel | null;
}

/** The record of a place in the page's storage. */
export interface StoredDraft {
  content?: unknown[];
  choices?: DraftChoices;
  replaced?: unknown[] | null;
  sending?: unknown[] | null;
}

/** Each text of a session, or of a new task, is in one of these. */
interface Slot {
  place: string;
  field: EditorField;
  /** What a prepared prompt, such as one that is sent again, has replaced. It comes back after that prompt. */
  replaced: unknown[] | null;
  /** What is on its way to the agent. */
  sending: unknown[] | null;
  /** The prepared prompt itself. */
  prepared?: string;
}

const NO_CHOICES: DraftChoices = {};

/** The texts that are not sent yet, with what was picked for them, by session id. All are also stored. */
export class Drafts {
  readonly choices = createStore<Record<string, DraftChoices>>(() => ({}));
  private readonly slots = new Map<string, Slot>();
  private readonly unstored = new Set<Slot>();
  /** It had the focus when its view was removed. */
  private focused: EditorField | null = null;
  private unstoredSince = 0;
  private timer: ReturnType<typeof setTimeout> | undefined;
  /** Where the next new task will run. */
  private workspaceId: string | null = null;

  constructor() {
    convertEarlierDrafts();
    const stored = [...readUnsentTexts(STORED_NAME)].map(([place, draft]) => [place, fieldsOf(draft).choices]);
    this.choices.setState(Object.fromEntries(stored.filter(([, choices]) => choices)));
  }

  /** Keeps its identity until the user picks something. */
  readonly choicesOf = (sessionId: string | null): DraftChoices =>
    this.choices.getState()[sessionId ?? NEW] ?? NO_CHOICES;

  readonly choose = (sessionId: string | null, choices: DraftChoices): void => {
    this.choices.setState({ [sessionId ?? NEW]: { ...this.choicesOf(sessionId), ...choices } });
    this.store(this.slotOf(sessionId));
  };

  fieldOf(sessionId: string | null): EditorField {
    return this.slotOf(sessionId).field;
  }

  show(field: EditorField, view: Element): void {
    field.show(view);
    // The field has only moved into another view, and the user may be typing.
    if (this.focused === field) field.focus();
    this.focused = null;
  }

  /** Call before the view is removed, which would take the focus from the field unseen. */
  hide(field: EditorField): void {
    this.focused = field.hide() ? field : null;
    this.storeNow();
  }

  isSending(sessionId: string | null): boolean {
    return this.slotOf(sessionId).sending !== null;
  }

  /** Call after every selection. Without a text, what was picked for a new task ends. */
  noteSelection(): void {
    const { field, sending } = this.slotOf(null);
    if (field.isEmpty && !sending) this.choices.setState({ [NEW]: NO_CHOICES });
  }

  /** Call with the workspace of the next new task. A skill is of no use in another one. */
  noteWorkspace(workspaceId: string | null): void {
    if (this.workspaceId && this.workspaceId !== workspaceId) this.fieldOf(null).removeSlashes();
    this.workspaceId = workspaceId;
  }

  /** Takes the text out of its field while `post` sends it. Unless that resolves to true, the text comes back. */
  async send(sessionId: string | null, post: () => Promise<boolean>): Promise<boolean> {
    const slot = this.slotOf(sessionId);
    const content = storableContent(slot.field.root);
    slot.sending = content;
    slot.field.discard();
    this.store(slot);
    let sent = false;
    try {
      sent = await post();
    } finally {
      if (!sent) {
        await slot.field.wordEnd();
        slot.field.addAbove(contentOf(content));
      }
      slot.sending = null;
      this.bringBack(slot);
      this.store(slot);
    }
    return sent;
  }

  /** Call when the text has gone into the queue. */
  clear(sessionId: string | null): void {
    const slot = this.slotOf(sessionId);
    slot.field.discard();
    this.bringBack(slot);
    this.store(slot);
  }

  /**
   * The new task has become this session. What the user has written and picked since then belongs there.
   * @param sentWith Without such a pick, the session goes on with these.
   */
  becomeSession(sessionId: string, sentWith: DraftChoices): void {
    const slot = this.slotOf(null);
    const { replaced } = slot;
    const { agent = sentWith.agent, model = sentWith.model } = this.choicesOf(null);
    this.slots.delete(NEW);
    writeUnsentText(STORED_NAME + NEW, null);
    Object.assign(slot, { place: sessionId, replaced: null });
    this.slots.set(sessionId, slot);
    this.choices.setState({ [NEW]: NO_CHOICES, [sessionId]: { agent, model } });
    this.store(slot);
    const next = this.slotOf(null);
    next.replaced = replaced;
    this.bringBack(next);
    this.store(next);
  }

  /** Puts a prepared prompt into the field. It is for the selected project. */
  replace(sessionId: string | null, prompt: (string | Node)[]): void {
    const slot = this.slotOf(sessionId);
    const { field, replaced } = slot;
    if (!field.isEmpty && field.outline !== slot.prepared) {
      slot.replaced = [...(replaced ? [...replaced, '\n'] : []), ...storableContent(field.root)];
    }
    field.replaceAll(...prompt);
    slot.prepared = field.outline;
    this.choose(sessionId, { workspaceId: undefined });
  }

  /** Call after an undo, which may have put the replaced text into the field again. */
  noteUndo(sessionId: string | null): void {
    const slot = this.slotOf(sessionId);
    const replaced = slot.replaced?.map((leaf) => (typeof leaf === 'string' ? leaf : CHIP_CHARACTER));
    if (replaced?.join('') === slot.field.outline) slot.replaced = null;
  }

  /** Call when the page is about to go. */
  readonly storeNow = (): void => {
    clearTimeout(this.timer);
    for (const slot of this.unstored) this.store(slot);
    this.unstored.clear();
  };

  /** The user is signed out. The texts stay in the storage. */
  release(): void {
    this.storeNow();
    for (const { field } of this.slots.values()) releaseChipPreviews(field.root);
    this.slots.clear();
  }

  private slotOf(sessionId: string | null): Slot {
    const place = sessionId ?? NEW;
    const known = this.slots.get(place);
    if (known) return known;
    const { content, replaced, sending } = fieldsOf(readUnsentText(STORED_NAME + place)) as StoredDraft;
    const field = new EditorField();
    const slot: Slot = { place, field, replaced: replaced ?? null, sending: null };
    field.fill(content ?? []);
    // The page was closed before it knew whether this was sent.
    if (sending) field.addAbove(contentOf(sending));
    this.bringBack(slot);
    field.subscribe(() => this.noteChange(slot));
    this.slots.set(place, slot);
    return slot;
  }

  private bringBack(slot: Slot): void {
    if (!slot.replaced || !slot.field.isEmpty) return;
    slot.field.fill(slot.replaced);
    slot.replaced = null;
  }

  private noteChange(slot: Slot): void {
    const now = Date.now();
    if (this.unstored.size === 0) this.unstoredSince = now;
    this.unstored.add(slot);
    clearTimeout(this.timer);
    this.timer = setTimeout(this.storeNow, Math.min(STORE_DELAY_MS, this.unstoredSince + MAX_UNSTORED_MS - now));
  }

  private store(slot: Slot): void {
    const { place, field, replaced, sending } = slot;
    // After a sign-out, the storage may belong to another user.
    if (this.slots.get(place) !== slot) return;
    const content = field.isEmpty ? undefined : storableContent(field.root);
    const draft: StoredDraft = { content, replaced, sending, choices: this.choices.getState()[place] };
    writeUnsentText(STORED_NAME + place, content || replaced || sending ? draft : null);
  }
}
