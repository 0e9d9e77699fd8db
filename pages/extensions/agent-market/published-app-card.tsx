/*
 * Draws one published app as a button with its icon, name, kind and description, and fills in for
 * what the app lacks: a default tile colour, a robot icon and a text for a missing description.
 */
import type { PublishedApp } from '@velmor/shared/actions/brantle';
import { Bot } from 'lucide-react';
import { type MessageKey, useTranslation } from '../../shell/base/translation.ts';

/**
 * A mode that is not listed is shown as it came from the platform, so a new one needs no change
 * here to be displayed.
 */
const MODE_LABELS = new Map<string, MessageKey>([
  ['workflow', 'agentMarket.workflow'],
  ['advanced-chat', 'agentMarket.chatflow'],
  ['agent-chat', 'agentMarket.agent'],
  ['chat', 'nav.chat'],
]);

/** The console's tile colours are light in both themes, so the icon on them is always dark. */
const DEFAULT_TILE = '#E0F2FE';
const TILE_INK = '#1A1D23';

interface PublishedAppCardProps {
  app: PublishedApp;
  /** The app is being opened. */
  loading: boolean;
  onClick(): void;
}

/**
 * While the app is opening, the button loses its click handler but is not disabled. `aria-busy`
 * tells assistive technology and also dims the card. Only icons of the type 'emoji' are shown as
 * text; others are replaced by the robot.
 */
export function PublishedAppCard({ app, loading, onClick }: PublishedAppCardProps) {
  const { t } = useTranslation();
  const modeLabel = MODE_LABELS.get(app.mode);
  return (
    <button
      type="button"
      aria-busy={loading}
      onClick={loading ? undefined : onClick}
      className="flex flex-col gap-3 rounded-12 border border-line p-4 text-left transition hover:border-line-2 hover:bg-hover aria-busy:opacity-60"
    >
      <span className="flex w-full items-center gap-3">
        <span
          aria-hidden
          className="grid size-10 shrink-0 place-items-center overflow-hidden rounded-8 text-page"
          style={{ backgroundColor: app.icon_background || DEFAULT_TILE, color: TILE_INK }}
        >
          {app.icon_type === 'emoji' ? app.icon : <Bot size={20} />}
        </span>
        <span className="grid min-w-0 *:truncate">
          <span title={app.name} className="font-medium text-ui">
            {app.name}
          </span>
          <span className="text-cap text-ink-3">{modeLabel ? t(modeLabel) : app.mode}</span>
        </span>
      </span>
      <span className="line-clamp-3 text-ink-2 text-row wrap-anywhere">
        {app.description || t('agentMarket.noDescription')}
      </span>
    </button>
  );
}
