/*
 * Supplies the handlers' type and the small controls that stand under a message or a turn. Delete
 * is the only control with state: a click opens a dialog, and only its confirmation calls the
 * handler. Fork and the model label just show what they are given.
 */
import { GitFork, Trash2 } from 'lucide-react';
import { useState } from 'react';
import type { MessageInfo } from '../../session/model/runtime/message-model.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { ConfirmDialog } from '../../shell/kit/confirm-dialog.tsx';
import { IconButton } from '../../shell/kit/icon-button.tsx';
import type { WorkspaceSkill } from '../model/workspace-skill.ts';
import type { FileClickHandler } from '../parts/open-file.ts';

/** What the list hands to every bubble and turn. Without a handler there is no button for it. */
export interface MessageViewProps {
  skills?: readonly WorkspaceSkill[];
  streaming?: boolean;
  /**
   * Called once for each message, so deleting a turn of three messages makes three calls.
   */
  onDelete?: (messageId: string) => void;
  /** Whether messages can be deleted now. Tells the user when they cannot. */
  mayDelete?: () => boolean;
  onForkMessage?: (messageId: string) => void;
  onFileClick?: FileClickHandler;
}

interface DeleteButtonProps {
  messageIds: readonly string[];
  onDelete: (messageId: string) => void;
  mayDelete?: () => boolean;
}

/** Asks before it deletes. */
export function DeleteButton({ messageIds, onDelete, mayDelete = () => true }: DeleteButtonProps) {
  const { t } = useTranslation();
  // True while the dialog is open.
  const [asking, setAsking] = useState(false);
  const count = messageIds.length;
  const confirm = () => {
    // Closes the dialog first, so that it also goes away when `mayDelete` refuses below.
    setAsking(false);
    // A run may have started since the question.
    if (!mayDelete()) return;
    for (const id of messageIds) onDelete(id);
  };
  // `mayDelete` is asked at the click as well: if it returns false, the dialog does not open. A
  // count above 1 switches the title and the question to the wording for a group.
  return (
    <>
      <IconButton
        size={24}
        title={count > 1 ? t('assistantThinking.deleteGroup', { count }) : t('messageBubble.delete')}
        onClick={() => setAsking(mayDelete())}
      >
        <Trash2 size={14} />
      </IconButton>
      {asking && (
        <ConfirmDialog
          open
          variant="danger"
          title={t('messageBubble.deleteMessage')}
          message={
            count > 1
              ? t('assistantThinking.deleteGroupConfirmMessage', { count })
              : t('messageBubble.deleteConfirmMessage')
          }
          confirmLabel={t('common.delete')}
          cancelLabel={t('common.cancel')}
          onConfirm={confirm}
          onCancel={() => setAsking(false)}
        />
      )}
    </>
  );
}

export function ForkButton({ onClick }: { onClick: () => void }) {
  const { t } = useTranslation();
  return (
    <IconButton size={24} title={t('messageBubble.fork')} onClick={onClick}>
      <GitFork size={14} />
    </IconButton>
  );
}

/**
 * With provider `p1` and model `m1` this shows "p1 / m1", and without a provider just "m1".
 * Without a model there is no label.
 */
export function ModelLabel({ info: { providerID, modelID } }: { info: MessageInfo }) {
  if (!modelID) return null;
  return (
    <span className="ml-2 truncate text-cap text-ink-3">{providerID ? `${providerID} / ${modelID}` : modelID}</span>
  );
}
