/*
 * Lays out the title bar of a session: its title and badges on the left, its buttons on the right.
 * It holds no state of its own: whether the two panels are open comes in through props, and clicks
 * go out through callbacks. A callback that is not given takes its button away, so the caller
 * chooses the buttons by what it passes. The title shown may be a fallback, while the run history
 * gets the session's own title.
 */
import { Info, PanelRight, Plus } from 'lucide-react';
import { memo } from 'react';
import { displaySessionTitle } from '../../shell/agent-server/session-rules.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { IconButton } from '../../shell/kit/icon-button.tsx';
import { TitleBar } from '../../shell/state/title-bar.tsx';
import type { SessionStatus } from '../model/runtime/message-model.ts';
import type { SessionWorkItem } from '../model/runtime/runtime-state.ts';
import type { UserQuestion } from '../model/surface/user-questions.ts';
import { QuestionFinder } from './question-finder.tsx';
import { RunHistory } from './run-history.tsx';
import { SessionStatusBadge } from './session-status-badge.tsx';
import { WorkItemBadge } from './work-item-badge.tsx';

/**
 * The component is wrapped in memo, which compares these props by identity. A callback or array
 * made anew on each render of the parent makes the header render again too.
 */
interface SessionHeaderProps {
  /**
   * With null, the heading uses the text for a new session and the run history gets an empty
   * title.
   */
  session: { title: string } | null;
  status: SessionStatus;
  userQuestions: readonly UserQuestion[];
  /**
   * This alone decides whether the run history is there; the finder for the user's questions is
   * there in either case.
   */
  isCronSession: boolean;
  workspaceId: string;
  workspaceSessionIds?: ReadonlySet<string>;
  /**
   * Null and undefined both leave the badge out.
   */
  digitalEmployeeWorkItem?: SessionWorkItem | null;
  onCreateSession?(): void;
  onToggleSessionPanel?(): void;
  sessionPanelOpen?: boolean;
  /**
   * Must be the same id that the side panel gets. It becomes the button's aria-controls, by which
   * the panel finds this button again, together with the attribute data-session-panel-trigger.
   */
  sessionPanelId?: string;
  /** Without this there is no button for the file panel. */
  onToggleFiles?(): void;
  /**
   * Also switches the button's label between opening and closing. When left out, the panel counts
   * as closed.
   */
  filesPanelOpen?: boolean;
}

/** The open session's title and status, and the buttons for what else there is to see of it. */
export const SessionHeader = memo(function SessionHeader(props: SessionHeaderProps) {
  const { session, digitalEmployeeWorkItem, onCreateSession, onToggleSessionPanel, onToggleFiles } = props;
  const { t } = useTranslation();
  // Only the heading and its tooltip use this text. The run history needs the raw title to find
  // the job: "定时: 周报" belongs to the job "周报".
  const title = displaySessionTitle(session?.title, t('halden.newSession'));

  return (
    <TitleBar className="border-line border-b">
      {onCreateSession && (
        <>
          <IconButton title={t('sessionHeader.newSession')} className="-ml-2" onClick={onCreateSession}>
            <Plus />
          </IconButton>
          <span className="mr-1 h-4 w-px shrink-0 bg-line-2" />
        </>
      )}
      <div className="@container flex min-w-0 flex-1 items-center gap-2">
        <h1 title={title} className="truncate font-semibold text-ui">
          {title}
        </h1>
        <SessionStatusBadge status={props.status} />
        {digitalEmployeeWorkItem && <WorkItemBadge item={digitalEmployeeWorkItem} />}
      </div>

      <div className="no-drag relative -mr-2 flex shrink-0 gap-0.5">
        {onToggleSessionPanel && (
          <IconButton
            title={t('sessionHeader.sessionInfo')}
            data-session-panel-trigger
            aria-controls={props.sessionPanelId}
            aria-expanded={props.sessionPanelOpen ?? false}
            className="aria-expanded:bg-selected"
            onClick={onToggleSessionPanel}
          >
            <Info />
          </IconButton>
        )}
        {props.isCronSession && (
          <RunHistory
            workspaceId={props.workspaceId}
            title={session?.title ?? ''}
            sessionIds={props.workspaceSessionIds}
          />
        )}
        <QuestionFinder questions={props.userQuestions} />
        {onToggleFiles && (
          <IconButton
            title={t(props.filesPanelOpen ? 'sessionHeader.closeFilePanel' : 'sessionHeader.openFilePanel')}
            aria-expanded={props.filesPanelOpen ?? false}
            className="aria-expanded:bg-selected"
            onClick={onToggleFiles}
          >
            <PanelRight />
          </IconButton>
        )}
      </div>
    </TitleBar>
  );
});
