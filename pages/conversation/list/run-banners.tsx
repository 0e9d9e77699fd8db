/*
 * Shows up to three states of a run in one status region: preparation, a retry, and what a busy
 * run is doing. Preparation takes the place of the activity line, while a retry can stand next to
 * either. The activity text is derived from the newest assistant message, whose last relevant part
 * is matched against a table of tools.
 */
import { RotateCw } from 'lucide-react';
import type { MessagePart, SessionMessage, SessionStatus } from '../../session/model/runtime/message-model.ts';
import { i18n, type MessageKey, useTranslation } from '../../shell/base/translation.ts';
import { Spinner } from '../../shell/kit/spinner.tsx';

/**
 * Only fills the retry text; the current attempt comes from the status.
 */
const MAX_RETRY_ATTEMPTS = 5;

/**
 * The first row that lists the tool wins, so 'grep' gives 'statusLabel.searchingCodebase'. A tool
 * in no row falls back to 'statusLabel.working'.
 */
const TOOL_STATUS_KEYS: [Extract<MessageKey, `statusLabel.${string}`>, string[]][] = [
  ['statusLabel.delegating', ['task']],
  ['statusLabel.planning', ['todowrite', 'todoread']],
  ['statusLabel.gatheringContext', ['read']],
  ['statusLabel.searchingCodebase', ['list', 'grep', 'glob']],
  ['statusLabel.searchingWeb', ['webfetch']],
  ['statusLabel.writingFiles', ['edit', 'write', 'apply_patch']],
  ['statusLabel.runningCommand', ['bash']],
];

interface RunBannersProps {
  messages: readonly SessionMessage[];
  status: SessionStatus;
  busy: boolean;
  preparing: boolean;
}

/** The current state of the run, below the last item. */
export function RunBanners({ messages, status, busy, preparing }: RunBannersProps) {
  const { t } = useTranslation();
  const isPreparing = preparing || status.type === 'preparing';
  return (
    <div role="status" className="flex flex-col gap-2 pl-10 text-ink-3 text-row *:animate-fade-in">
      {isPreparing && (
        <div className="-ml-10 flex gap-3 py-2">
          <span className="grid size-7 shrink-0 place-items-center rounded-8 bg-accent-soft">
            <Spinner size={14} />
          </span>
          <div className="pt-1">
            <p className="text-ink-1">{t('session.preparingTools')}</p>
            <p className="text-cap">{t('session.preparingToolsHint')}</p>
          </div>
        </div>
      )}
      {status.type === 'retry' && (
        <p title={status.message} className="flex h-6 w-fit items-center gap-2 text-ink-2 tabular-nums">
          <RotateCw size={14} className="text-accent-ink motion-safe:animate-spin" />
          {t('session.retrying', { attempt: status.attempt, max: MAX_RETRY_ATTEMPTS })}
        </p>
      )}
      {busy && !isPreparing && (
        <p className="flex h-6 items-center gap-2">
          <span className="motion-safe:animate-pulse">
            <Spinner size={14} />
          </span>
          {StatusLabel(currentPartOf(messages))}
        </p>
      )}
    </div>
  );
}

/** The page itself appends the list of changes, also in the middle of a run when the session has just been opened. */
function currentPartOf(messages: readonly SessionMessage[]): MessagePart | undefined {
  // Searching from the end skips a prompt that has no answer yet: for user, assistant, user it
  // still finds the assistant message in the middle. Without one the result is undefined, which
  // reads as thinking.
  const newest = messages.findLast(({ info }) => info.role === 'assistant');
  return newest?.parts.findLast(({ type }) => type !== 'session-diff');
}

/** The status text for the part that the agent works on. */
function StatusLabel(part: MessagePart | undefined): string {
  // This runs as a plain function, and only while the activity line is shown, so it must not call
  // hooks and takes `i18n.t` instead.
  if (part?.type !== 'tool') return i18n.t(part?.type === 'text' ? 'statusLabel.replying' : 'statusLabel.thinking');
  return i18n.t(TOOL_STATUS_KEYS.find(([, tools]) => tools.includes(part.tool))?.[0] ?? 'statusLabel.working');
}
