/*
 * Joins a board's session to the screen. The session is created once for a path, opened after
 * mounting and closed on unmounting, and its view store drives what is rendered: a spinner, a
 * failure with a retry, or the header, notice and canvas. Changes flow the other way through the
 * same session: the canvas, the name field, the save shortcut, the pointer's release and the
 * exports all call it. A rename leaves through `onRenamed`, and the new path that comes back as a
 * prop replaces the whole instance.
 */
import { ChevronDown, FileJson, Image } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useStore } from 'zustand';
import { cn } from '../../shell/base/class-names.ts';
import { messageOf } from '../../shell/base/error-message.ts';
import { showHudToast } from '../../shell/base/hud-toast.ts';
import { useStableCallback } from '../../shell/base/stable-callback.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { Button } from '../../shell/kit/button.tsx';
import { DropdownMenu } from '../../shell/kit/menus/dropdown-menu.tsx';
import { Spinner } from '../../shell/kit/spinner.tsx';
import { exportBoardPng, exportSceneFile } from '../model/board/board-export.ts';
import { handleLinkOpen } from '../model/board/board-links.ts';
import { moveBoardArtifact } from '../model/board/board-rename.ts';
import { type BoardEditorStatus, BoardSession, type BoardView } from '../model/board/board-session.ts';
import type { BoardCanvasProps } from './board-canvas.tsx';
import { BoardName } from './board-name.tsx';
import { BoardNotice } from './board-notice.tsx';
import { BoardFailure, LazyCanvas } from './lazy-canvas.tsx';
import { loadBoardCanvas } from './load-board-canvas.ts';

interface BoardEditorProps {
  /** Absolute. */
  path: string;
  workspaceRoot: string;
  workspaceId?: string | null;
  /**
   * Without it, a rename leaves out `moveBoardArtifact` and goes straight to `onRenamed`.
   */
  sessionId?: string | null;
  /** Gets the new absolute path. */
  onRenamed(newPath: string): void;
}

/** Edits one board file on a canvas that saves automatically. */
export function BoardEditor(props: BoardEditorProps) {
  // An instance for each path, so that a late answer for one board never reaches another.
  return <OpenBoard key={props.path} {...props} />;
}

function OpenBoard({ path, workspaceRoot, sessionId, onRenamed }: BoardEditorProps) {
  const { t } = useTranslation();
  const session = useBoardSession(path);
  const view = useStore(session.view);
  const { baseBoard, status, message } = view;
  // A notice that appears or disappears moves the canvas, which would distort a running stroke.
  const [viewAtStroke, setViewAtStroke] = useState<BoardView | null>(null);

  const openLink = useStableCallback<Parameters<BoardCanvasProps['onLinkOpen']>, void>((element, event) => {
    const webpages = baseBoard?.extensions.webpages ?? [];
    void handleLinkOpen(element, event, { webpages, workspaceRoot, setMessage: (text) => session.setMessage(text) });
  });

  // Freezes the view that the notice gets, from the press until the release. A conflict that
  // arrives in the middle of a stroke thus moves nothing until the pointer is up, while the save
  // status in the header, which has its own fixed row, changes at once.
  function holdNoticeUntilRelease() {
    setViewAtStroke(view);
    const stroke = new AbortController();
    const release = () => {
      stroke.abort();
      setViewAtStroke(null);
    };
    // The listeners sit on the window because a stroke can end outside the canvas. Whichever event
    // comes first aborts the signal, which removes both, so presses leave no listeners behind.
    for (const end of ['pointerup', 'pointercancel']) window.addEventListener(end, release, { signal: stroke.signal });
  }

  function saveAfterRelease() {
    // The canvas gets the release event later than we do, and only then completes the stroke.
    setTimeout(() => session.scheduler.pointerUp());
  }

  // The artifact moves first, while `path` is still the old one. The parent comes last, since a
  // changed `path` prop unmounts this component.
  function followRename(newPath: string) {
    if (sessionId) moveBoardArtifact(sessionId, workspaceRoot, path, newPath);
    onRenamed(newPath);
  }

  // Loading replaces the editor only as long as there is no board. With a `baseBoard` present, a
  // status of `loading` leaves the canvas mounted, and with it the drawing.
  if (!baseBoard && status === 'loading') {
    return (
      <div role="status" className="flex h-full items-center justify-center gap-2 text-ink-3 text-row">
        <Spinner />
        {t('halden.board.status.loading')}
      </div>
    );
  }
  if (!baseBoard) return <BoardFailure message={message} onRetry={() => void session.loadBoard()} />;

  // The canvas is keyed by the board's id, not by its revision: a new `baseBoard` with the same id
  // keeps the mounted canvas, and another id mounts a new one.
  return (
    <div data-board-status={status} className="flex h-full flex-col" onPointerUp={saveAfterRelease}>
      <div className="flex h-10 shrink-0 items-center gap-2 border-line border-b px-2">
        <BoardName path={path} session={session} onRenamed={followRename} />
        <SaveStatus status={status} />
        <ExportMenu session={session} />
      </div>
      <BoardNotice session={session} view={viewAtStroke ?? view} />
      <div className="min-h-0 flex-1" onPointerDownCapture={holdNoticeUntilRelease}>
        <LazyCanvas key={baseBoard.boardId} board={baseBoard} session={session} onLinkOpen={openLink} />
      </div>
    </div>
  );
}

function useBoardSession(path: string): BoardSession {
  // The initializer runs for the first render only, so a later `path` would be ignored. The key in
  // `BoardEditor` makes sure that a new path comes with a new instance.
  const [session] = useState(() => new BoardSession(path));
  useEffect(() => {
    const saveOnShortcut = (event: KeyboardEvent) => {
      // With Shift or Caps Lock the key arrives as `S`, hence the lower case. Ctrl and Cmd both
      // count.
      if (!(event.ctrlKey || event.metaKey) || event.key.toLowerCase() !== 's') return;
      event.preventDefault();
      void session.saveBoard();
    };
    const listening = new AbortController();
    const { signal } = listening;
    session.open();
    // Capturing on the window comes before the handlers of the canvas, which could otherwise stop
    // the event or act on it first.
    window.addEventListener('keydown', saveOnShortcut, { capture: true, signal });
    window.addEventListener('beforeunload', () => void session.saveBeforeUnload(), { signal });
    // Neither the cleanup nor the unloading page waits for the promise it starts here.
    return () => {
      listening.abort();
      void session.close();
    };
  }, [session]);
  return session;
}

/**
 * The span stays in place without text when there is nothing to tell, because its `ml-auto` is
 * what pushes the export menu to the right edge.
 */
function SaveStatus({ status }: { status: BoardEditorStatus }) {
  const { t } = useTranslation();
  const failed = status === 'conflict' || status === 'error';
  return (
    <span className={cn('ml-auto shrink-0 text-cap', failed ? 'text-warn' : 'text-ink-3')}>
      {(failed || status === 'saving') && t(`halden.board.status.${status}`)}
    </span>
  );
}

function ExportMenu({ session }: { session: BoardSession }) {
  const { t } = useTranslation();
  const items = [
    {
      key: 'png',
      label: t('halden.board.exportPng'),
      icon: <Image size={14} />,
      // The canvas module is loaded on demand. Here it is otherwise imported for its types alone,
      // which keeps the large drawing library out of this module's own imports.
      run: () => exportBoardPng(session, async (scene) => (await loadBoardCanvas()).renderPng(scene)),
    },
    {
      key: 'scene',
      label: t('halden.board.exportSketchFile'),
      icon: <FileJson size={14} />,
      run: () => exportSceneFile(session),
    },
  ];
  return (
    <DropdownMenu items={items} onItemClick={({ run }) => void run().catch((error) => showHudToast(messageOf(error)))}>
      <Button look="text" size="small" aria-haspopup="menu">
        {t('halden.board.exportExcalidraw')}
        <ChevronDown size={12} className="text-ink-3" />
      </Button>
    </DropdownMenu>
  );
}
