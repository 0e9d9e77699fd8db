/*
 * Shows the task whose id stands in the route. The page asks the store to load it and displays a
 * spinner meanwhile; afterwards it picks the open task, an error with a way back, or a redirect to
 * the home page if there is neither. The open task groups its messages into turns and draws the
 * user's part above the agent's frame, with the footer below the scrolling list. Task and error
 * stay in the store, so later changes there arrive through the same selection.
 */
import type { WorkTask, WorkTaskMessage } from '@velmor/shared/actions/work-task';
import { CircleX } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { useNavigate, useParams } from 'react-router';
import { ErrorCard } from '../../../conversation/parts/error-card.tsx';
import { AgentFrame } from '../../../conversation/turns/agent-frame.tsx';
import { cn } from '../../../shell/base/class-names.ts';
import { useTranslation } from '../../../shell/base/translation.ts';
import { Button } from '../../../shell/kit/button.tsx';
import { CenteredSpinner } from '../../../shell/kit/centered-spinner.tsx';
import { EmptyState } from '../../../shell/kit/empty-state.tsx';
import { TitleBar } from '../../../shell/state/title-bar.tsx';
import { useFollowEnd } from '../../conversation/follow-end.ts';
import { groupMessagesByTurn, taskTitle } from '../../model/task-rules.ts';
import { motionPresets, RISES_IN } from '../motion-presets.ts';
import { TaskStatusBadge } from '../task-status.tsx';
import { useWorkTaskStore } from '../use-work-task-store.ts';
import { TaskFooter } from './task-footer.tsx';
import { ThinkingDots } from './thinking-dots.tsx';
import { WorkTaskMessageView } from './work-task-message-view.tsx';

/** One task: its messages, its open request, and the input field. */
export function WorkTaskPage() {
  const { t } = useTranslation();
  const { id = '' } = useParams();
  const navigate = useNavigate();
  const { task, error, loadTaskById } = useWorkTaskStore((store) => ({
    task: store.currentTask,
    error: store.error,
    loadTaskById: store.loadTaskById,
  }));
  // The store may still hold the task opened before. Until the load for this id has finished, its
  // `currentTask` must not be shown.
  const [loaded, setLoaded] = useState(false);
  useEffect(() => {
    // Each run of the effect has its own flag. When the route changes from task a to task b before
    // a has arrived, the cleanup marks a's run as left, and only b's answer can set `loaded`.
    let left = false;
    setLoaded(false);
    void loadTaskById(id).then(() => {
      if (!left) setLoaded(true);
    });
    return () => {
      left = true;
    };
  }, [id, loadTaskById]);

  // The task was deleted, or closed by a choice in the sidebar.
  const isGone = loaded && !task && !error;
  // `replace` keeps the address of the missing task out of the history; otherwise Back would lead
  // to it and straight home again.
  useEffect(() => {
    if (isGone) void navigate('/work/home', { replace: true });
  }, [isGone, navigate]);

  // A task takes precedence over an error: with a task the error goes to the footer, without one
  // it fills the page. The key gives each task a new component, so no local state passes from one
  // task to the next.
  if (loaded && task) return <OpenTask key={task.id} task={task} error={error} />;
  // The spinner also covers the short time between finding the task gone and leaving the page.
  return (
    <div className="flex h-full flex-col">
      <TitleBar>{null}</TitleBar>
      <div className="min-h-0 flex-1">
        {loaded && error ? (
          <EmptyState failed icon={CircleX} title={error}>
            <Button size="small" onClick={() => void navigate('/work/home')}>
              {t('work.backToHomeBtn')}
            </Button>
          </EmptyState>
        ) : (
          <CenteredSpinner />
        )}
      </div>
    </div>
  );
}

function OpenTask({ task, error }: { task: WorkTask; error: string | null }) {
  const { messages, status } = task;
  const title = taskTitle(task);
  const list = useRef<HTMLDivElement>(null);
  useFollowEnd(list, messages.length);

  // A turn is keyed by its first message, so it stays mounted when further messages are appended
  // to it. A failed task gets its error card after the last turn, inside the scrolling list.
  return (
    <div className="flex h-full flex-col">
      <TitleBar className="border-line border-b">
        <h1 title={title} className="truncate font-semibold text-ui">
          {title}
        </h1>
        <TaskStatusBadge status={status} />
      </TitleBar>
      <div className="relative min-h-0 flex-1 [--column-width:min(60rem,100cqw-48px)] [container-type:size]">
        <div
          ref={list}
          className="absolute inset-0 overflow-y-auto overflow-x-hidden [scrollbar-gutter:stable_both-edges]"
        >
          <div className="mx-auto flex w-(--column-width) flex-col gap-4 py-6 [--end-inset:0px] @lg:[--end-inset:40px]">
            {groupMessagesByTurn(messages).map((turn, index, { length }) => (
              <Turn key={turn[0]?.id} messages={turn} isLast={index === length - 1} isRunning={status === 'running'} />
            ))}
            {status === 'failed' && <TaskFailure error={task.error} />}
          </div>
        </div>
      </div>
      <TaskFooter task={task} error={error} />
    </div>
  );
}

/** A message of the user, with the agent's messages below it. */
function Turn({ messages, isLast, isRunning }: { messages: WorkTaskMessage[]; isLast: boolean; isRunning: boolean }) {
  // Taken from the whole turn before it is split by role, and compared by identity, which works
  // because `filter` keeps the same objects. So at most one message of the task counts as the
  // last.
  const last = messages.at(-1);
  const view = (message: WorkTaskMessage) => (
    // Only the last turn is animated: a long task would otherwise animate hundreds of messages when it opens.
    <div
      key={message.id}
      className={cn('flex flex-col gap-3', isLast && RISES_IN)}
      style={isLast ? motionPresets.gentle : undefined}
    >
      <WorkTaskMessageView message={message} isLast={isLast && message === last} isRunning={isRunning} />
    </div>
  );
  // System and tool messages also belong in the agent's frame, not only those of the assistant.
  const answers = messages.filter(({ role }) => role !== 'user');
  // Right after a question there are no answers yet, but the frame is needed for the dots. Once
  // the task no longer runs, a turn without answers has no frame.
  const thinks = isLast && isRunning;
  return (
    <>
      {messages.filter(({ role }) => role === 'user').map(view)}
      {(answers.length > 0 || thinks) && (
        <AgentFrame>
          {answers.map(view)}
          {thinks && <ThinkingDots />}
        </AgentFrame>
      )}
    </>
  );
}

function TaskFailure({ error }: { error: string | undefined }) {
  const { t } = useTranslation();
  return (
    <div role="alert" className="mr-(--end-inset) ml-10">
      <ErrorCard text={t('work.taskFailed')} isAborted={false} description={error || t('work.taskExecFailed')} />
    </div>
  );
}
