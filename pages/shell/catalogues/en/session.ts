/*
 * Words the main conversation view: sending, queueing, searching, forking, pinning and recovering
 * from engine failures. The queue messages separate the reasons for a pause, because the way on
 * differs: after a failed run or a refused message it resumes with the next completed prompt or a
 * manual send, with a missing agent the user must send one message first, and during a delivery it
 * simply waits. Send failures likewise name the folder, provider or agent to repair.
 */
import type { Translated } from '../translated.ts';
import type { session as zh } from '../zh/session.ts';

/**
 * corruptedMessage quotes the button text of restartEngineAndRetry, so both must change together.
 * agentMissing uses agent twice, as a name and in a path: planner gives .zarn/agents/planner.md.
 * The search and save labels contain their shortcuts, such as Shift+Enter for the previous match,
 * and must agree with the key handling. retrying with attempt 2 and max 5 reads "Retrying 2/5".
 * configInvalid is in double quotes because its text has an apostrophe. Both fork confirmations
 * state that the directory stays shared, since a fork copies messages but not files.
 */
export const session: Translated<typeof zh> = {
  attachmentMessage: '(Attachment)',
  emptyMessage: '(Empty message)',
  compactedSummaryHint: '--- Earlier messages have been compacted into a context summary ---',
  contextLimitHint:
    'Session context has reached its limit; earlier messages have been automatically compacted into a summary',
  retrying: 'Retrying {{attempt}}/{{max}}',
  saveWithShortcut: '⌘+Enter Save',
  queueTitle: 'Message Queue ({{count}})',
  clearQueue: 'Delete all messages in the queue?',
  clearQueueNote: 'They have not been sent yet, and closing the queue deletes them.',
  queueHeldAfterFailure:
    'The last run did not complete, so the queue is paused. It goes on when your next prompt is done, or send it now',
  queueRefused:
    'The first message was not sent, so the queue is paused. It goes on when your next prompt is done, or send it now',
  queueAgentMissing:
    'The agent “{{agent}}” is missing, so the queue is paused. Once you send one of its messages yourself, they all go to the agent chosen below',
  queueWaitsForDelivery: 'The digital employee is delivering its work. The queue is sent afterwards',
  queueTaskEnded: 'This task has ended and takes no more messages. Create a follow-up task for further changes',
  undelivered: 'This work has not been delivered yet: {{reason}}',
  mergedButBlocked: 'The merge request is merged, but the task is not finished: {{reason}}',
  pastExecution:
    'This session belongs to an earlier execution of the task and is read-only. Open the current execution to continue',
  inputPlaceholder: 'Describe your task!',
  searchMessages: 'Search messages...',
  previousMatch: 'Previous (Shift+Enter)',
  nextMatch: 'Next (Enter)',
  closeSearch: 'Close Search (Esc)',
  collapseSession: 'Collapse sub-sessions',
  expandSession: 'Expand sub-sessions',
  sessionActions: 'Session actions',
  fork: 'Fork this session',
  forkSharedDirectory: 'Copies the context and shares the working directory',
  forkBusy: 'Session is running; fork is unavailable',
  deleteBusy: 'Session is running; messages cannot be deleted',
  forkFailed: 'Failed to create session fork',
  forkConfirmTitle: 'Create a session fork?',
  forkConfirmAction: 'Create fork',
  forkSessionConfirmMessage:
    'Copy all messages from this session and switch to a new session. Both sessions share the working directory.',
  forkMessageConfirmMessage:
    'Copy the history up to and including this reply and switch to a new session. Both sessions share the working directory.',
  viewAll: 'View all',
  collapse: 'Collapse',
  pin: 'Pin',
  unpin: 'Unpin',
  pinned: 'Pinned',
  pinLimitExceeded: 'Each workspace can have up to {{limit}} pinned sessions',
  pinFailed: 'Failed to pin',
  pinFetchFailed: 'Failed to get session info',
  questionsPending: 'Questions waiting for your answer: {{count}}',
  serverUnavailable: 'The agent service is not responding. Please try again in a moment.',
  folderMissing:
    'The project folder {{folder}} is missing. Connect its drive, or give the folder its name back, and send again.',
  providerNotReady:
    'The model provider {{provider}} cannot be used yet. The change of its key takes effect when the tasks that are running or waiting for you have ended. You can also choose another model.',
  providerUnavailable: 'The model provider {{provider}} cannot be used now. Check its key, or choose another model.',
  agentMissing:
    'The agent “{{agent}}” is missing, or its file has an error. The message was not sent. Check .zarn/agents/{{agent}}.md, or choose another agent.',
  configInvalid:
    "The message was not sent because the project's agent configuration is invalid. Send it again to choose how to repair it.",
  sendFailed: 'Send failed',
  stopFailed: 'Failed to stop',
  selectWorkspaceFirst: 'Please select a workspace first',
  loadSessionFailed: 'Failed to load session',
  preparingTools: 'Preparing tools',
  preparingToolsHint: 'Connecting workspace capabilities, reply starting soon',
  engineRestartFailedHelp: 'Engine restart failed, please try restarting the app',
  engineRestartFailed: 'Engine restart failed',
  corruptedTitle: 'Session initialization failed',
  corruptedMessage:
    'The engine was interrupted during initialization, which corrupted the zarn engine state and your message was not sent. Clicking "Restart engine and retry" will restart the zarn process (interrupting in-progress tasks in other workspaces), then automatically resend your message.',
  restarting: 'Restarting…',
  restartEngineAndRetry: 'Restart engine and retry',
  preparingWorkspace: 'Preparing workspace tools, please wait',
  receivedConnecting: 'Received your task, connecting tools…',
};
