/*
 * Shows the board's name as a button and, while it is edited, as a text field. `typed` decides
 * which of the two is rendered, and `running` locks the field during a rename. Enter and leaving
 * the field both commit, Escape discards, and failures go to the session's message, which is
 * displayed elsewhere.
 */
import { type KeyboardEvent, useEffect, useRef, useState } from 'react';
import { isComposing } from '../../shell/base/composition.ts';
import { messageOf } from '../../shell/base/error-message.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { boardFileNameOf, renameBoard, withoutBoardEnding } from '../model/board/board-rename.ts';
import type { BoardSession } from '../model/board/board-session.ts';

interface BoardNameProps {
  path: string;
  session: BoardSession;
  onRenamed(newPath: string): void;
}

/** The file's name. A click turns it into a text field. */
export function BoardName({ path, session, onRenamed }: BoardNameProps) {
  const { t } = useTranslation();
  // Null means that nobody is editing. An empty string is a field that the user has cleared, and
  // it stays open.
  const [typed, setTyped] = useState<string | null>(null);
  const [running, setRunning] = useState(false);
  const field = useRef<HTMLInputElement>(null);
  const button = useRef<HTMLButtonElement>(null);
  /** Set from Enter or Escape on, so that the blur which follows commits nothing. */
  const endedByKey = useRef(false);
  const fileName = boardFileNameOf(path);
  const editing = typed !== null;

  useEffect(() => {
    if (!editing) return;
    field.current?.focus();
    field.current?.select();
  }, [editing]);

  // The keyboard's focus is lost when the field is disabled or removed.
  useEffect(() => {
    // After Enter this first returns early, as `running` is true. When the rename settles it runs
    // again: a failed one still has the field, which gets the focus back, and a successful one has
    // the button. Escape reaches the button directly.
    if (running || !endedByKey.current) return;
    endedByKey.current = false;
    (editing ? field : button).current?.focus();
  }, [editing, running]);

  function closeField() {
    setTyped(null);
    session.setMessage(null);
  }

  // A null result leaves the field open with the typed name. An unchanged path closes it without
  // telling the parent. An error also keeps the field, so the name can be corrected.
  async function commitRename(name: string) {
    setRunning(true);
    try {
      const newPath = await renameBoard(session, name);
      if (newPath === null) return;
      closeField();
      if (newPath !== path) onRenamed(newPath);
    } catch (error) {
      session.setMessage(messageOf(error));
    } finally {
      setRunning(false);
    }
  }

  function handleKey(event: KeyboardEvent<HTMLInputElement>) {
    // Enter and Escape that belong to an input method's composition must neither commit nor
    // discard the name.
    if (isComposing(event) || (event.key !== 'Enter' && event.key !== 'Escape')) return;
    event.preventDefault();
    endedByKey.current = true;
    if (event.key === 'Enter') void commitRename(event.currentTarget.value);
    else closeField();
  }

  if (!editing) {
    return (
      <button
        ref={button}
        type="button"
        title={t('halden.board.rename')}
        className="h-7 min-w-0 truncate rounded-6 px-2 text-ink-1 text-row transition-colors [text-autospace:no-autospace] hover:bg-hover"
        onClick={() => {
          // The field starts without the ending, which stands behind it as fixed text.
          setTyped(withoutBoardEnding(fileName));
          session.setMessage(null);
        }}
      >
        {fileName}
      </button>
    );
  }
  return (
    <label className="flex h-7 w-64 min-w-0 items-center rounded-6 border border-line-2 px-[7px] text-row focus-within:border-accent">
      <input
        ref={field}
        aria-label={t('halden.board.rename')}
        className="min-w-0 flex-1 bg-transparent outline-none disabled:text-ink-3"
        spellCheck={false}
        disabled={running}
        value={typed}
        onChange={(event) => setTyped(event.target.value)}
        onKeyDown={handleKey}
        onBlur={() => running || endedByKey.current || void commitRename(typed)}
      />
      <span className="text-ink-3">.vboard</span>
    </label>
  );
}
