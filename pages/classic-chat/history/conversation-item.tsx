/*
 * Draws a conversation either as a link with a menu or, while `renaming` is set, as a text field.
 * Renaming and deleting ask the cloud first and tell the parent only after code 0, so a refused
 * request leaves the list as it was. The shortened title serves for display, as the text to edit
 * and in the question before a deletion, so a huge question is never laid out whole.
 */
import type { ConversationSummary } from '@velmor/shared/actions/cloud-chat';
import { Ellipsis, Pencil, Trash2 } from 'lucide-react';
import { type MouseEvent, useState } from 'react';
import { Link, useMatch, useNavigate } from 'react-router';
import { cn } from '../../shell/base/class-names.ts';
import { useStableCallback } from '../../shell/base/stable-callback.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { rendererLogger } from '../../shell/host/page-logger.ts';
import { useConfirm } from '../../shell/kit/confirm.tsx';
import { IconButton } from '../../shell/kit/icon-button.tsx';
import { DropdownMenu } from '../../shell/kit/menus/dropdown-menu.tsx';
import { InlineRename } from '../../shell/kit/rows/inline-rename.tsx';
import { ListRow, ROW_TARGET, RowControls, RowTitle } from '../../shell/kit/rows/list-row.tsx';
import { confirmLeaveWhileRecording } from '../dictation/active-recorder.ts';
import { classicConversationApi } from '../model/classic-chat-api.ts';
import { failed } from '../model/failed.ts';

/**
 * These keys link the menu's entries to the click handler below, which takes each key other than
 * `RENAME` for a deletion. A further entry needs a branch of its own there.
 */
const DELETE = 1;
const RENAME = 3;
/** A title may be a whole pasted document, and the window does not respond while it lays out millions of characters. */
const MAX_TITLE_CHARS = 200;

interface ConversationItemProps {
  item: ConversationSummary;
  /**
   * Called once the conversation is open, and also when the user clicks the one that is open
   * already.
   */
  clickCallback?(): void;
  onRename(question: string): void;
  onDelete(): void;
}

/** One conversation of the cloud chat in the sidebar. */
export function ConversationItem({ item, clickCallback, onRename, onDelete }: ConversationItemProps) {
  const { conversationId, question: wholeTitle } = item;
  // The cut may divide a character such as an emoji.
  const title = wholeTitle.slice(0, MAX_TITLE_CHARS).replace(/[\uD800-\uDBFF]$/, '');
  const { t } = useTranslation();
  const navigate = useNavigate();
  const confirm = useConfirm();
  // The id in the path is text and has to become a number for the comparison. Elsewhere the 0
  // stands in for it.
  const isOpen = Number(useMatch('/chat/:id')?.params.id ?? 0) === conversationId;
  /** For a deletion: the user may have opened another conversation before it ends. */
  const isStillOpen = useStableCallback(() => isOpen);
  const [renaming, setRenaming] = useState(false);
  const [menuOpen, setMenuOpen] = useState(false);
  const path = `/chat/${conversationId}`;

  const open = async (event: MouseEvent) => {
    // Has to come before the first await: by the time the user has answered, the link would have
    // navigated by itself.
    event.preventDefault();
    if (!isOpen) {
      if (!(await confirmLeaveWhileRecording())) return;
      // At once, so that a question typed right afterwards is not sent in the conversation that was open.
      await navigate(path, { flushSync: true });
    }
    clickCallback?.();
  };
  const rename = async (typed: string) => {
    const question = typed.trim();
    // Compares with the shortened title, because that is what the field began with. Otherwise,
    // pressing Enter on a long question without a change would overwrite it with its first 200
    // characters.
    if (!question || question === title) return setRenaming(false);
    const { code, msg } = await classicConversationApi.renameConversation({ conversationId, question });
    // `renaming` stays set, so the field remains open with the typed name for another attempt.
    if (code !== 0) return void failed(msg);
    onRename(question);
    setRenaming(false);
  };
  const remove = async () => {
    const { code, msg } = await classicConversationApi.deleteConversation({ conversationId });
    if (code !== 0) {
      rendererLogger.error('[ConversationItem] delete failed:', msg);
      return failed(msg);
    }
    onDelete();
    // Asks only now, after the request. If 7 is being deleted and the user has opened 9 meanwhile,
    // the `isOpen` of this closure would still be true and would take them away from 9.
    if (isStillOpen()) await navigate('/');
    return true;
  };

  // This early return must stay below the hooks, which React needs to be called in the same order
  // on each render.
  if (renaming) {
    return (
      <ListRow className="h-8 pl-1">
        <InlineRename
          label={t('action.rename')}
          initialText={title}
          onCommit={rename}
          onCancel={() => setRenaming(false)}
        />
      </ListRow>
    );
  }
  return (
    <ListRow selected={isOpen} className="h-8">
      <Link
        to={path}
        aria-current={isOpen && 'page'}
        className={cn(ROW_TARGET, 'cursor-default pl-2.5 text-current')}
        onClick={(event) => void open(event)}
      >
        <RowTitle title={title}>{title}</RowTitle>
      </Link>
      <RowControls alwaysShown={isOpen}>
        <DropdownMenu
          overlayClassName="min-w-27.5"
          open={menuOpen}
          onOpenChange={setMenuOpen}
          items={[
            { key: RENAME, label: t('action.rename'), icon: <Pencil size={14} className="text-ink-2" /> },
            { key: DELETE, label: t('common.delete'), icon: <Trash2 size={14} />, className: 'text-bad' },
          ]}
          onItemClick={({ key }) => {
            if (key === RENAME) setRenaming(true);
            else {
              // Even 200 characters can fill many lines, so the dialog shows three at most.
              const details = <p className="line-clamp-3 text-ink-2 wrap-anywhere">{title}</p>;
              confirm({ danger: true, title: t('chat.deleteConversation'), details, onConfirm: remove });
            }
          }}
        >
          <IconButton size={24} title={t('common.actions')} aria-haspopup="menu" aria-expanded={menuOpen}>
            <Ellipsis size={14} />
          </IconButton>
        </DropdownMenu>
      </RowControls>
    </ListRow>
  );
}
