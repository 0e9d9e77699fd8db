import type { Todo } from '@velmor/shared/agent-server/todo';
import { Check } from 'lucide-react';
import { cn } from '../../shell/base/class-names.ts';
import { useTranslation } from '../../shell/base/translation.ts';

/** The agent's plan for the session, with what is done and what it works on. */
export function TodoProgressList({ todos }: { todos: readonly Todo[] }) {
  const { t } = useTranslation();
  const shown = todos.filter(({ content, status }) => content.trim() !== '' && status !== 'cancelled');
  if (shown.length === 0) return <p className="px-2 py-1 text-ink-3 text-row">{t('sessionHeader.noProgress')}</p>;

  return (
    <ol>
      {shown.map(({ content, status }, position) => (
        <li
          // biome-ignore lint/suspicious/noArrayIndexKey: the model writes the ids and may repeat them.
          key={position}
          aria-current={status === 'in_progress' ? 'step' : undefined}
          className="flex gap-2 px-2 py-1 text-row"
        >
          <span
            className={cn(
              'mt-0.5 grid size-4 shrink-0 place-items-center rounded-full border border-control',
              status === 'completed' && 'border-ok-line bg-ok-soft text-ok',
              status === 'in_progress' && 'border-dot-run bg-warn-soft',
            )}
          >
            {status === 'completed' && <Check size={10} strokeWidth={3} aria-label={t('sessionHeader.todoDone')} />}
            {status === 'in_progress' && <span className="size-1.5 rounded-full bg-dot-run" />}
          </span>
          <span className="text-ink-3 tabular-nums">{position + 1}.</span>
          <span className={cn('min-w-0 select-text wrap-anywhere', status === 'completed' && 'text-ink-2')}>
            {content}
          </span>
        </li>
      ))}
    </ol>
  );
}
