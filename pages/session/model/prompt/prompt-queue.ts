import type { SelectedModel } from '@velmor/shared/actions/work';
import { fieldsOf } from '@velmor/shared/is-record';
import { createStore, type StoreApi } from 'zustand/vanilla';
import { newMessageId } from '../../../shell/agent-server/message-id.ts';
import { pathBaseName } from '../../../shell/base/local-paths.ts';
import { i18n } from '../../../shell/base/translation.ts';
import { readUnsentText, readUnsentTexts, writeUnsentText } from '../../../shell/host/unsent-texts.ts';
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

/** Why a queued prompt waits for the user, or for the next prompt that is sent in its session. */
export type Refusal =
  | 'refused'
  | 'agent_not_found'
  | 'no_model'
  /** The user has stopped the run before it. */
  | 'stopped';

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
  /** The text in the panel while the user edits it. */
  edited?: string;
  /** The id of its message since the first try. The agent server takes a message once, so another try is safe. */
  messageId?: string;
  refused?: Refusal;
  sending?: boolean;
}

type Items = readonly PromptQueueItem[];

/** By session id. */
type QueueLists = StoreApi<Record<string, Items>>;

const NO_ITEMS: Items = [];
const STORED_NAME = 'queue.';
const EARLIER_EDIT = 'queue-edit.';

/** The stored queues of all sessions. */
export function readQueues(): QueueLists {
  const lists = createStore<Record<string, Items>>(() => ({}));
  for (const [key, value] of readUnsentTexts(STORED_NAME)) {
    const { items, run } = fieldsOf(value);
    if (!Array.isArray(items)) continue;
    lists.setState({ [key]: items });
    // Earlier versions have stored a refusal and the open edit beside the prompts.
    const edit = fieldsOf(readUnsentText(EARLIER_EDIT + key));
    const queue = new PromptQueue(lists, key);
    if (typeof edit.itemId === 'string') queue.noteEdit(edit.itemId, String(edit.text));
    if (fieldsOf(run).held) queue.holdFirst('refused');
    writeUnsentText(EARLIER_EDIT + key, null);
  }
  return lists;
}

/** The waiting prompts of one session, also in the page's storage. `whyHeld` tells when the first one may go. */
export class PromptQueue {
  private readonly key: string;

  constructor(
    private readonly lists: QueueLists,
    sessionId: string | null,
  ) {
    this.key = sessionId ?? '__default__';
  }

  /** With the one that is being sent. */
  get items(): Items {
    return this.lists.getState()[this.key] ?? NO_ITEMS;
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
    this.change([...this.items, item]);
  };

  readonly remove = (id: string): void => this.drop((item) => item.id === id);

  readonly clear = (): void => this.drop(({ sending }) => !sending);

  readonly edit = (id: string, text: string): void =>
    this.changeEach((item) => (item.id === id ? { ...withText(item, text), refused: undefined } : item));

  /** Call with the text of the open edit, and with an empty id when it ends. */
  readonly noteEdit = (id: string, text: string): void =>
    this.changeEach((item) => ({ ...item, edited: item.id === id ? text : undefined }));

  /** Prompts whose model is gone follow their session from now on. */
  readonly forgetModels = (isGone: (model: SelectedModel) => boolean): void =>
    this.changeEach((item) => {
      const { model } = item.choices ?? {};
      return model && isGone(model) ? { ...item, choices: { ...item.choices, model: null } } : item;
    });

  /** Prompts for an agent that is missing follow their session from now on. */
  readonly forgetAgent = (agent: string): void =>
    this.changeEach((item) =>
      item.choices?.agent === agent ? { ...item, choices: { ...item.choices, agent: undefined } } : item,
    );

  /** Positions count without a prompt that is being sent. */
  readonly reorder = (from: number, to: number): void => {
    const waiting = this.items.filter(({ sending }) => !sending);
    const moved = waiting[from];
    const sending = this.items.filter((item) => item.sending);
    if (moved) this.change([...sending, ...waiting.toSpliced(from, 1).toSpliced(to, 0, moved)]);
  };

  /** One prompt at a time. `post` resolves to why it was not sent. */
  readonly sendOne = async (id: string, post: (item: PromptQueueItem) => Promise<Refusal | null>): Promise<void> => {
    const item = this.items.find((each) => each.id === id);
    if (!item || this.items.some(({ sending }) => sending)) return;
    const sent = { ...item, messageId: item.messageId ?? newMessageId(), refused: undefined, sending: true };
    this.changeEach((each) => (each === item ? sent : each));
    const refused = await post(sent);
    if (refused) this.changeEach((each) => (each.id === id ? { ...each, sending: undefined, refused } : each));
    else this.remove(id);
  };

  /** Call when a prompt of the session was sent. Once it is done, the refused ones may go again. */
  readonly noteSent = (): void => this.changeEach((item) => ({ ...item, refused: undefined }));

  readonly holdFirst = (refused: Refusal): void =>
    this.changeEach((item, index) => (index === 0 ? { ...item, refused } : item));

  private drop(isMeant: (item: PromptQueueItem) => boolean): void {
    for (const { previewUrl } of this.items.filter(isMeant).flatMap(({ attachments }) => attachments ?? [])) {
      if (previewUrl) URL.revokeObjectURL(previewUrl);
    }
    this.change(this.items.filter((item) => !isMeant(item)));
  }

  private changeEach(update: (item: PromptQueueItem, index: number) => PromptQueueItem): void {
    if (this.items.length > 0) this.change(this.items.map(update));
  }

  private change(items: Items): void {
    this.lists.setState({ [this.key]: items });
    const stored = items.map((item) => (item.sending ? { ...item, sending: undefined, refused: 'refused' } : item));
    writeUnsentText(STORED_NAME + this.key, items.length > 0 ? { items: stored } : null);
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
  return { ...item, messageId: undefined, editorParts, text: edited || i18n.t('session.attachmentMessage') };
}
