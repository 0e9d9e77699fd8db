/*
 * Draws the tiles of the agent grid: one for an agent, with its selection and a publish button,
 * and a dashed one that starts the creation of an agent. Neither holds state; clicks go to the
 * callbacks.
 */
import { Bot, Plus } from 'lucide-react';
import type { AgentInfo } from '../../shell/agent-server/server-replies.ts';
import { cn } from '../../shell/base/class-names.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { Badge } from '../../shell/kit/badge.tsx';
import { Button } from '../../shell/kit/button.tsx';

export function QuickCreateAgentCard({ onClick }: { onClick(): void }) {
  const { t } = useTranslation();
  return (
    <button
      type="button"
      onClick={onClick}
      className="grid min-h-40 place-content-center justify-items-center gap-2 rounded-12 border border-line-2 border-dashed text-ink-2 text-row transition-colors hover:bg-hover hover:text-ink-1"
    >
      <Plus size={20} aria-hidden />
      {t('halden.agents.quickCreate')}
    </button>
  );
}

interface AgentCardProps {
  agent: AgentInfo;
  /**
   * The agent's own name is shown when this is missing or empty.
   */
  displayName?: string;
  selected: boolean;
  onSelect(): void;
  onPublish(): void;
}

/**
 * The article is positioned, so the pseudo-element of the name's button stretches over the whole
 * card and no further. The publish button must stay positioned as well: coming later in the
 * markup, it then lies above that layer and receives its own clicks. Without that, a click on it
 * would select the card instead.
 */
export function AgentCard({ agent, displayName, selected, onSelect, onPublish }: AgentCardProps) {
  const { t } = useTranslation();
  return (
    <article
      className={cn(
        'relative flex min-h-40 flex-col gap-2 rounded-12 border p-4 transition-colors',
        selected ? 'border-accent-line bg-accent-soft' : 'border-line hover:bg-hover',
      )}
    >
      <div className="flex items-center gap-2">
        <span aria-hidden className="grid size-9 shrink-0 place-items-center rounded-8 bg-surface-3 text-ink-2">
          <Bot size={20} />
        </span>
        {/* Its pseudo-element covers the card, so that a click anywhere selects. */}
        <button
          type="button"
          aria-pressed={selected}
          onClick={onSelect}
          className="min-w-0 truncate font-medium text-ui after:absolute after:inset-0"
        >
          {displayName || agent.name}
        </button>
        {agent.mode === 'primary' && (
          <span className="shrink-0">
            <Badge tone="accent">{t('halden.agents.main')}</Badge>
          </span>
        )}
      </div>
      <p className="line-clamp-3 text-ink-2 text-row wrap-anywhere">
        {agent.description || t('halden.agents.noDescription')}
      </p>
      <Button size="small" className="relative mt-auto self-start" onClick={onPublish}>
        {t('halden.agents.publishToBrantle')}
      </Button>
    </article>
  );
}
