/*
 * Renders up to two rows above the canvas from the view that it is given. It doesn't read the view
 * from the session, because the editor may pass an older one during a stroke; the session serves
 * for the action alone.
 */
import { TriangleAlert } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { useTranslation } from '../../shell/base/translation.ts';
import { Button } from '../../shell/kit/button.tsx';
import type { BoardSession, BoardView } from '../model/board/board-session.ts';

/** The current problem, and below it where the last recovery copy lies. */
export function BoardNotice({ session, view }: { session: BoardSession; view: BoardView }) {
  const { t } = useTranslation();
  const { message, inConflict, recoveryPath } = view;
  const [preserving, setPreserving] = useState(false);

  // The button stays busy until the promise settles, whichever way it ends.
  function preserve() {
    setPreserving(true);
    void session.preserveAndReload().finally(() => setPreserving(false));
  }

  // The rows are independent. A conflict without a message shows the standard text, one with a
  // message shows that instead, and both offer the button. A message alone has no button.
  return (
    <>
      {(message || inConflict) && (
        <NoticeRow role="alert" text={message ?? t('halden.board.conflict')}>
          {inConflict && (
            <Button size="small" busy={preserving} onClick={preserve}>
              {t('halden.board.preserveAndReload')}
            </Button>
          )}
        </NoticeRow>
      )}
      {recoveryPath && <NoticeRow role="status" text={t('halden.board.recoveryCreated', { path: recoveryPath })} />}
    </>
  );
}

/**
 * Screen readers announce an `alert` at once and a `status` when they are idle.
 */
function NoticeRow({ role, text, children }: { role: 'alert' | 'status'; text: string; children?: ReactNode }) {
  return (
    <div
      role={role}
      className="flex min-h-9.25 shrink-0 flex-wrap items-center justify-end gap-x-2 border-warn-line border-b bg-warn-soft py-1 pr-2 pl-4 text-cap text-warn"
    >
      <p className="flex min-w-0 grow basis-48 gap-2 py-1">
        <TriangleAlert size={14} className="mt-0.5 shrink-0" />
        <span className="select-text wrap-anywhere">{text}</span>
      </p>
      {children}
    </div>
  );
}
