import type { SelectedModel } from '@velmor/shared/actions/work';
import { fieldsOf } from '@velmor/shared/is-record';
import { createStore } from 'zustand/vanilla';
import { pathBaseName } from '../../../shell/base/local-paths.ts';
import { i18n } from '../../../shell/base/translation.ts';
import { rendererLogger } from '../../../shell/host/page-logger.ts';
import { readUnsentTexts, writeUnsentText } from '../../../shell/host/unsent-texts.ts';
import { withEditedTexts } from './edited-texts.ts';
import type { EditorPart } from './editor-parts.ts';

export interface QueuedAttachment {
  /** An object URL, which the queue revokes when the item goes. */
  previewUrl?: string;
}

/** The agent and the model with which a prompt was written. */
export interface PromptChoices {
  agent?: string;
  model?: SelectedModel | null;
}

/** A prompt that waits for the end of its session's run. */
export interface PromptQueueItem {
  id: string;
  /** The text for the prompt in the queue's panel. */
  text: string;
  editorParts: EditorPart[];
  attachments?: QueuedAttachment[];
  createdAt: number;
  /** Without them, the prompt follows its session. */
  choices?: PromptChoices;
}

export interface PromptQueueOwner {
  /** Sends to the session that is shown. Resolves to false when the prompt was not sent. */
  send(parts: EditorPart[], attachments?: QueuedAttachment[], choices?: PromptChoices): unknown;
  /** The item that the user is editing. */
  editedItemId(): string | undefined;
}

interface RunState {
  busy: boolean;
  /** A run has completed, and no prompt has followed it yet. */
  due: boolean;
  /** The user stopped the run: its end sends nothing. */
  suppressed: boolean;
  /** A prompt was refused, so nothing is sent automatically until the user acts. */
  held: boolean;
}

interface ShownRun {
  busy: boolean;
  /** The session is being loaded, so the other values say nothing about it. */
  loading: boolean;
  /** A prompt that is due waits. */
  paused?: boolean;
  /** The last run did not complete. The next prompt may rely on it. */
  failed?: boolean;
}

const NO_RUN: RunState = { busy: false, due: false, suppressed: false, held: false };

const DEFAULT_KEY = '__default__';
const NO_ITEMS: readonly PromptQueueItem[] = [];
const STORED_NAME = 'queue.';

export const queueKey = (sessionId: string | null | undefined) => sessionId || DEFAULT_KEY;

/**
 * The waiting prompts of every session. Those of the session that is shown go out one by one, each after a run's end.
 * They are stored with all that decides about the next one, so that a reload neither loses nor stops a queue.
 */
export class PromptQueue {
  readonly lists = createStore<Record<string, readonly PromptQueueItem[]>>(() => ({}));
  private readonly runs = new Map<string, RunState>();
  private key = DEFAULT_KEY;
  private paused = false;
  /** The prompt that is on its way, and where it goes back to when it is refused. */
  private sending: { key: string; item: PromptQueueItem; position: number } | null = null;

  constructor(private readonly owner: PromptQueueOwner) {
    for (const [key, value] of readUnsentTexts(STORED_NAME)) {
      const { items, run } = fieldsOf(value);
      if (!Array.isArray(items)) continue;
      this.lists.setState({ [key]: items });
      this.runs.set(key, { ...NO_RUN, ...fieldsOf(run) });
    }
  }

  itemsOf(key: string): readonly PromptQueueItem[] {
    return this.lists.getState()[key] ?? NO_ITEMS;
  }

  /** Tells which session is shown, and how its run is getting on. */
  observe(key: string, { busy, loading, paused = false, failed = false }: ShownRun): void {
    this.key = key;
    this.paused = paused || loading;
    if (loading) return;
    const { run } = this;
    const changed = busy !== run.busy;
    if (busy && changed) {
      run.due = false;
      if (!this.sending) run.held = false;
    } else if (changed) {
      run.due = !run.suppressed && !failed;
      run.suppressed = false;
    }
    run.busy = busy;
    if (changed) this.store(key);
    this.resumeAutoSend();
  }

  readonly enqueue = (
    editorParts: readonly EditorPart[],
    attachments?: readonly QueuedAttachment[],
    choices?: PromptChoices,
  ): void => {
    const text = textOf(editorParts) || referencesOf(editorParts);
    const hasReferences = editorParts.some(({ type }) => type !== 'text' && type !== 'mcp');
    if (text === '' && !hasReferences && !attachments?.length) return;
    const createdAt = Date.now();
    const item: PromptQueueItem = {
      id: `q-${createdAt}-${Math.random().toString(36).slice(2, 8).padEnd(6, '0')}`,
      text: text || i18n.t(hasReferences ? 'session.emptyMessage' : 'session.attachmentMessage'),
      editorParts: editorParts.map((part) => ({ ...part })),
      attachments: attachments?.length ? attachments.map((attachment) => ({ ...attachment })) : undefined,
      createdAt,
      choices,
    };
    this.run.held = false;
    this.change(this.key, (items) => [...items, item]);
  };

  readonly remove = (id: string): void => {
    releasePreviews(this.items.filter((item) => item.id === id));
    this.change(this.key, (items) => items.filter((item) => item.id !== id));
  };

  /** The user may have left the session whose queue is meant. */
  readonly clear = (key = this.key): void => {
    releasePreviews(this.itemsOf(key));
    this.change(key, () => NO_ITEMS);
  };

  readonly edit = (id: string, text: string): void => {
    this.run.held = false;
    this.change(this.key, (items) => items.map((item) => (item.id === id ? withText(item, text) : item)));
  };

  /** Prompts whose model is gone follow their session from now on. */
  readonly forgetModels = (isGone: (model: SelectedModel) => boolean): void => {
    this.change(this.key, (items) =>
      items.map((item) => {
        const { model } = item.choices ?? {};
        return model && isGone(model) ? { ...item, choices: { ...item.choices, model: null } } : item;
      }),
    );
  };

  /** Prompts for an agent that is missing follow their session from now on. */
  readonly forgetAgent = (agent: string): void => {
    this.change(this.key, (items) =>
      items.map((item) =>
        item.choices?.agent === agent ? { ...item, choices: { ...item.choices, agent: undefined } } : item,
      ),
    );
  };

  readonly reorder = (from: number, to: number): void => {
    const moved = this.items[from];
    if (moved) this.change(this.key, (items) => items.toSpliced(from, 1).toSpliced(to, 0, moved));
  };

  readonly sendOne = async (id: string): Promise<void> => {
    const position = this.items.findIndex((item) => item.id === id);
    const item = this.items[position];
    if (!item || this.sending) return;
    const { key, run } = this;
    this.sending = { key, item, position };
    run.due = false;
    run.held = false;
    this.change(key, (items) => items.toSpliced(position, 1));
    const sent = await this.trySend(item);
    this.sending = null;
    if (sent) {
      releasePreviews([item]);
      // The run has begun while another session was shown, and may have ended when the user comes back.
      if (key !== this.key) run.busy = true;
      this.store(key);
    } else {
      // A failed send also ends "busy". Without the hold, that would try the next item at once.
      run.held = true;
      this.change(key, (items) => items.toSpliced(position, 0, item));
    }
    // A short run can end before the answer to its own request arrives.
    this.resumeAutoSend();
  };

  /** Whether a prompt of the session that is shown is on its way. With large pictures, this takes seconds. */
  readonly isSending = (): boolean => this.sending?.key === this.key;

  /** Sends the first item if a run has ended and nothing holds the item back. */
  readonly resumeAutoSend = (): void => {
    const { run } = this;
    const [first] = this.items;
    if (!run.due || run.held || this.paused || this.sending) return;
    if (!first) run.due = false;
    else if (first.id !== this.owner.editedItemId()) void this.sendOne(first.id);
  };

  /** The end of the current run sends nothing. */
  readonly suppressAutoSend = (): void => {
    this.run.suppressed = this.run.busy;
    this.store(this.key);
  };

  private get items(): readonly PromptQueueItem[] {
    return this.itemsOf(this.key);
  }

  private get run(): RunState {
    const run = this.runs.get(this.key) ?? { ...NO_RUN };
    this.runs.set(this.key, run);
    return run;
  }

  private change(key: string, update: (items: readonly PromptQueueItem[]) => readonly PromptQueueItem[]): void {
    this.lists.setState({ [key]: update(this.itemsOf(key)) });
    this.store(key);
  }

  private store(key: string): void {
    let items = this.itemsOf(key);
    let run = this.runs.get(key);
    if (this.sending?.key === key) {
      // After a reload, only the user can tell whether the prompt has arrived. So it is held, also when its run ends.
      items = items.toSpliced(this.sending.position, 0, this.sending.item);
      run = { ...NO_RUN, busy: true, held: true };
    }
    writeUnsentText(STORED_NAME + key, items.length > 0 ? { items, run } : null);
  }

  private async trySend({ editorParts, attachments, choices }: PromptQueueItem): Promise<boolean> {
    try {
      return (await this.owner.send(editorParts, attachments, choices)) !== false;
    } catch (error) {
      rendererLogger.error('[PromptQueue] send failed:', error);
      return false;
    }
  }
}

function textOf(parts: readonly EditorPart[]): string {
  return parts
    .flatMap((part) => (part.type === 'text' ? part.text : []))
    .join(' ')
    .trim();
}

function referencesOf(parts: readonly EditorPart[]): string {
  return parts
    .flatMap((part) => {
      // The path of a pasted file ends in a random name; its label is what the user saw.
      if (part.type === 'file') return `@${part.label || pathBaseName(part.path) || 'file'}`;
      if (part.type === 'directory') return pathBaseName(part.path);
      return part.type === 'agent' ? `@${part.name}` : [];
    })
    .join(' ');
}

function withText(item: PromptQueueItem, text: string): PromptQueueItem {
  const edited = text.trim();
  if (edited === item.text) return item;
  const editorParts = withEditedTexts(item.editorParts, edited);
  return { ...item, editorParts, text: edited || i18n.t('session.attachmentMessage') };
}

function releasePreviews(items: readonly PromptQueueItem[]): void {
  for (const { previewUrl } of items.flatMap(({ attachments }) => attachments ?? [])) {
    if (previewUrl) URL.revokeObjectURL(previewUrl);
  }
}
