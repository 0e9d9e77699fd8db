/*
 * Shows the waiting prompts as a collapsible list that can be sorted by drag or arrow keys, edited
 * in place and emptied. The prompts and the text being edited live with the parent: changes go out
 * through callbacks and come back in `items`, while the open state, the drag and the focus target
 * are kept here. Collapsing the list, switching to another entry and Escape pass through one check
 * that asks before changed text is lost. Saving and cancelling end the edit directly.
 */
import { ArrowUp, ChevronDown, ChevronUp, GripVertical, ListOrdered, Pencil, Trash2, X } from 'lucide-react';
import {
  type DragEvent,
  type KeyboardEvent,
  memo,
  type RefObject,
  useEffect,
  useEffectEvent,
  useId,
  useReducer,
  useRef,
  useState,
} from 'react';
import { cn } from '../../shell/base/class-names.ts';
import { isComposing } from '../../shell/base/composition.ts';
import { withShortcutKey } from '../../shell/base/platform.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { Button } from '../../shell/kit/button.tsx';
import { useConfirm } from '../../shell/kit/confirm.tsx';
import { IconButton } from '../../shell/kit/icon-button.tsx';
import { useDiscardQuestion } from '../../shell/kit/typed-input.ts';
import type { PromptQueueItem } from '../model/prompt/prompt-queue.ts';
import { useNoticeTime } from '../requests/notice-time.ts';

/**
 * The editor has one row more than its text has lines, up to this many: one line of text gets 2
 * rows, three get 4, and ten get 4 too and scroll.
 */
const MAX_EDIT_LINES = 4;

interface PromptQueueListProps {
  /** The one that the user edits has the text in `edited`. */
  items: readonly PromptQueueItem[];
  /** Why the prompts are not sent now. */
  notice?: string;
  /** The session runs. The end of a run sends the first prompt. */
  running?: boolean;
  onRemove(id: string): void;
  onEdit(id: string, text: string): void;
  onReorder(from: number, to: number): void;
  onSendOne?(id: string): void;
  onClear(): void;
  /** The user is asked whether to clear the queue, or has answered. */
  onClearQuestion(open: boolean): void;
  /** Gets an empty id and text when the editing ends. */
  onEditingChange(id: string, text: string): void;
}

/** The panel above the composer with the prompts that wait for the end of the run. */
export const PromptQueueList = memo(function PromptQueueList(props: PromptQueueListProps) {
  const { items, notice, onRemove, onEdit, onReorder, onSendOne, onClear, onClearQuestion, onEditingChange } = props;
  const { t } = useTranslation();
  const confirm = useConfirm();
  const listId = useId();
  // An emptied editor has `edited` as an empty string, so the test is for `undefined`, not for a
  // falsy value.
  const editing = items.find(({ edited }) => edited !== undefined);
  const [expanded, setExpanded] = useState(editing !== undefined);
  // By id: the first item may be sent during the drag, which moves all positions.
  const [drag, setDrag] = useState<{ id: string; overId?: string } | null>(null);
  // The row whose edit button gets the focus back.
  const [lastEditedId, setLastEditedId] = useState<string | null>(null);

  const endEdit = () => onEditingChange('', '');
  const askToDiscard = useDiscardQuestion();
  const isChanged = editing !== undefined && editing.edited !== editing.text;
  // Runs `next` at once when nothing was changed, otherwise only after the user agrees to discard.
  // It does not end the edit itself: `next` has to do that, or replace it by reporting another
  // entry.
  const leaveEdit = async (next: () => void) => {
    if (!isChanged || (await askToDiscard())) next();
  };
  const toggle = () =>
    leaveEdit(() => {
      // An edit that is no longer visible must not hold back the queue.
      endEdit();
      setExpanded(!expanded);
    });
  // One that has changed nothing ends with the panel. Any other is still there when the user comes back.
  const endUntouched = useEffectEvent(() => {
    if (editing && !isChanged) endEdit();
  });
  // The cleanup runs on unmount, as the list of dependencies is empty. The effect event still sees
  // the `editing` of the latest render; a plain closure would see that of the first.
  useEffect(() => () => endUntouched(), []);

  const panel = useRef<HTMLElement>(null);
  useNoticeTime(panel, props.running);
  useNoticeTime(panel, useMoves(panel, items.length > 0));

  if (items.length === 0) return null;

  // Looked up anew on each render: if the entry dragged from position 2 moves to 1 because the
  // first was sent, the drop reports 1. It is -1 once the dragged entry itself is gone, and the
  // drop then reorders nothing.
  const draggedIndex = items.findIndex(({ id }) => id === drag?.id);
  const dragHandlers = (id: string, index: number) => ({
    onDragStart({ dataTransfer }: DragEvent) {
      dataTransfer.effectAllowed = 'move';
      setDrag({ id });
    },
    onDragOver(event: DragEvent) {
      if (!drag) return;
      event.preventDefault();
      if (drag.overId !== id) setDrag({ ...drag, overId: id });
    },
    onDrop() {
      if (draggedIndex >= 0 && draggedIndex !== index) onReorder(draggedIndex, index);
      setDrag(null);
    },
    onDragEnd: () => setDrag(null),
  });

  function moveByKey(event: KeyboardEvent, index: number) {
    // Other keys add 0 and stop at the next line. ArrowUp on the first entry gives -1 and
    // ArrowDown on the last gives `items.length`; neither has an item, so nothing is reordered.
    const to = index + ({ ArrowUp: -1, ArrowDown: 1 }[event.key] ?? 0);
    if (to === index || !items[to]) return;
    event.preventDefault();
    onReorder(index, to);
  }

  /** Closing the panel deletes the prompts, which its button does not show. */
  const askToClear = () => {
    onClearQuestion(true);
    confirm({
      danger: true,
      title: t('session.clearQueue'),
      description: t('session.clearQueueNote'),
      confirmText: t('common.delete'),
      async onConfirm() {
        // Called before the question is reported as closed, so that the parent does not hear of
        // the answer before it is told to clear the queue.
        onClear();
        onClearQuestion(false);
        return true;
      },
      onCancel: () => onClearQuestion(false),
    });
  };

  const title = t('session.queueTitle', { count: items.length });
  const Chevron = expanded ? ChevronDown : ChevronUp;
  return (
    <section
      ref={panel}
      aria-label={title}
      className="w-full animate-fade-in rounded-12 border border-line bg-surface text-row"
    >
      <header
        className={cn(
          'flex h-9 items-center gap-0.5 rounded-t-12 bg-surface-2 pr-2',
          !expanded && !notice && 'rounded-b-12',
        )}
      >
        <button
          type="button"
          tabIndex={-1}
          aria-expanded={expanded}
          onClick={toggle}
          className="flex h-full min-w-0 flex-1 items-center gap-2 pl-4 text-ink-2 tabular-nums"
        >
          <ListOrdered size={14} />
          {title}
        </button>
        <IconButton
          size={24}
          title={t(expanded ? 'halden.session.collapseQueue' : 'halden.session.expandQueue')}
          aria-expanded={expanded}
          aria-controls={listId}
          onClick={toggle}
        >
          <Chevron size={14} />
        </IconButton>
        <IconButton size={24} title={t('halden.session.closeQueue')} onClick={askToClear}>
          <X size={14} />
        </IconButton>
      </header>
      {notice && (
        <p role="status" className="border-line border-t px-4 py-1.5 text-ink-2">
          {notice}
        </p>
      )}
      {expanded && (
        <ol id={listId} className="max-h-[min(18rem,35vh)] overflow-y-auto rounded-b-12">
          {items.map(({ id, text, edited }, index) => (
            <li
              key={id}
              draggable={edited === undefined}
              {...dragHandlers(id, index)}
              className={cn(
                'flex items-start gap-0.5 border-line border-t py-1.5 pr-2 pl-2.75',
                drag?.id === id ? 'opacity-50' : drag?.overId === id && 'bg-accent-soft',
              )}
            >
              <IconButton
                size={24}
                title={t('halden.session.dragToSort')}
                aria-keyshortcuts="ArrowUp ArrowDown"
                onKeyDown={(event) => moveByKey(event, index)}
                className="cursor-grab text-ink-3"
              >
                <GripVertical size={14} />
              </IconButton>
              <span className="min-w-4 text-cap text-ink-3 tabular-nums leading-6">{index + 1}</span>
              {edited !== undefined ? (
                <ItemEditor
                  text={edited}
                  onChange={(changed) => onEditingChange(id, changed)}
                  onEscape={leaveEdit}
                  onEnd={(saved) => {
                    // Both a cancelled edit (`undefined`) and a saved blank one (an empty string)
                    // leave the prompt as it was.
                    if (saved) onEdit(id, saved);
                    // Ending the edit swaps the editor for a new set of buttons, and the edit
                    // button takes the focus as it mounts if its row has this id. Its blur clears
                    // the id, so a later mount does not steal the focus.
                    setLastEditedId(id);
                    endEdit();
                  }}
                />
              ) : (
                <>
                  <p className="wrap-anywhere my-0.5 mr-2 line-clamp-2 min-w-0 flex-1 whitespace-pre-wrap">
                    {/* Two lines never show more, and a pasted document is slow to lay out. */}
                    {text.slice(0, 1000)}
                  </p>
                  {onSendOne && (
                    <IconButton size={24} title={t('halden.session.sendNow')} onClick={() => onSendOne(id)}>
                      <ArrowUp size={14} />
                    </IconButton>
                  )}
                  <IconButton
                    size={24}
                    title={t('common.edit')}
                    autoFocus={id === lastEditedId}
                    onBlur={() => setLastEditedId(null)}
                    onClick={() => leaveEdit(() => onEditingChange(id, text))}
                  >
                    <Pencil size={14} />
                  </IconButton>
                  <IconButton size={24} title={t('common.delete')} onClick={() => onRemove(id)}>
                    <Trash2 size={14} />
                  </IconButton>
                </>
              )}
            </li>
          ))}
        </ol>
      )}
    </section>
  );
});

/** Counts how often the panel has moved because something below it, such as a request or a notice, came or went. */
function useMoves(panel: RefObject<HTMLElement | null>, isShown: boolean): number {
  const [moves, countMove] = useReducer((count: number) => count + 1, 0);
  useEffect(() => {
    // The sibling is looked up when the effect runs: on mount and when the queue becomes empty or
    // stops being so, not on each render. An empty queue renders no panel, hence `isShown`.
    const below = isShown && panel.current?.nextElementSibling;
    if (!below) return;
    // The element below grows or shrinks as things come and go in it, and each report counts as
    // one move. A first report comes when the observing starts.
    const sizes = new ResizeObserver(countMove);
    sizes.observe(below);
    return () => sizes.disconnect();
  }, [panel, isShown]);
  return moves;
}

interface ItemEditorProps {
  text: string;
  onChange(text: string): void;
  /** Decides whether Escape ends the edit. */
  onEscape(end: () => void): void;
  /** Gets the trimmed text when the user saves. */
  onEnd(saved?: string): void;
}

/**
 * Keeps no text of its own: typing goes out through `onChange` and returns as `text`. Escape
 * leaves the decision to `onEscape`, while the cancel button calls `onEnd` directly and without a
 * text, so it ends the edit with no question.
 */
function ItemEditor({ text, onChange, onEscape, onEnd }: ItemEditorProps) {
  const { t } = useTranslation();
  const hint = withShortcutKey(t('session.saveWithShortcut'));

  function keyDown(event: KeyboardEvent) {
    const saves = event.key === 'Enter' && (event.ctrlKey || event.metaKey);
    // While an input method composes, Enter and Escape belong to it. Other keys, plain Enter among
    // them, keep their effect in the textarea.
    if (isComposing(event) || !(saves || event.key === 'Escape')) return;
    event.preventDefault();
    // The same key would close the question that it opens.
    event.stopPropagation();
    if (saves) onEnd(text.trim());
    else onEscape(() => onEnd());
  }

  return (
    <div className="min-w-0 flex-1">
      <textarea
        ref={focusAtEnd}
        value={text}
        rows={Math.min(text.split('\n').length + 1, MAX_EDIT_LINES)}
        placeholder={t('halden.session.editMessage')}
        aria-label={t('halden.session.editMessage')}
        onChange={(event) => onChange(event.target.value)}
        onKeyDown={keyDown}
        className="block w-full resize-none rounded-6 border border-line-2 bg-surface px-2 py-1 outline-none ring-accent-ring focus:border-accent focus:ring-3"
      />
      <div className="mt-2 flex items-center gap-2">
        <span className="flex-1 text-cap text-ink-3">{hint}</span>
        <Button size="small" look="text" onClick={() => onEnd()}>
          {t('common.cancel')}
        </Button>
        <Button size="small" onClick={() => onEnd(text.trim())}>
          {t('common.save')}
        </Button>
      </div>
    </div>
  );
}

/**
 * Stands outside the component so that the ref stays the same function: React then calls it on
 * mount and, with null, on unmount. A function made on each render would be called again after
 * each one and throw the caret to the end while the user types.
 */
function focusAtEnd(area: HTMLTextAreaElement | null): void {
  area?.focus();
  area?.setSelectionRange(area.value.length, area.value.length);
}
