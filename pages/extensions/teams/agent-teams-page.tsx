/*
 * Lists the hub's agent teams with a search, a refresh and further pages, and lets the user summon
 * one. Typing changes the text at once, and the debounced text becomes the query that
 * useAgentTeams loads for. Summoning sends nothing from here: it stores a draft in the app state
 * and goes to the new-session view.
 */
import type { HubAgentItem } from '@velmor/shared/hub';
import { Input } from 'antd';
import { RefreshCw, Search, UsersRound } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from '../../shell/base/translation.ts';
import { Button } from '../../shell/kit/button.tsx';
import { useDebouncedValue } from '../../shell/kit/debounced-value.ts';
import { EmptyState } from '../../shell/kit/empty-state.tsx';
import { ScrollingColumn } from '../../shell/kit/scrolling-column.tsx';
import { Spinner } from '../../shell/kit/spinner.tsx';
import { useHalden } from '../../shell/state/halden-context.ts';
import { useHaldenApp } from '../../shell/state/work-page-state.tsx';
import { ExtensionList, ExtensionListRow } from '../list/extension-list-row.tsx';
import { useAgentTeams } from './use-agent-teams.ts';

/**
 * Typing must pause this long before the query changes.
 */
const SEARCH_DELAY_MS = 250;
const MAX_SEARCH_LENGTH = 200;

/** The agent teams of the hub. The new-session view summons the chosen one with the user's first prompt. */
export function AgentTeamsPage() {
  const { t } = useTranslation();
  const [text, setText] = useState('');
  // Trimmed after the delay, so "ab" and "ab " give the same query, and a text of blanks counts as
  // no search. The input itself keeps the text as typed.
  const query = useDebouncedValue(text, SEARCH_DELAY_MS).trim();
  // load without a cursor serves the refresh button, with nextCursor the next page, and with
  // failure.cursor a retry of the very request that failed. A failure is shown above any teams
  // already listed; with none listed it takes the place of both the spinner and the empty state.
  const { items, nextCursor, loading, failure, load } = useAgentTeams(query);

  return (
    <section aria-label={t('halden.extensionsNav.agents')} aria-busy={loading} className="h-full">
      <ScrollingColumn className="max-w-4xl px-4 pb-6 sm:px-6.5">
        <div className="flex h-15 shrink-0 items-center justify-between gap-2">
          <Input
            allowClear
            className="max-w-72"
            maxLength={MAX_SEARCH_LENGTH}
            prefix={<Search size={14} className="text-ink-3" />}
            aria-label={t('halden.agentTeams.search')}
            placeholder={t('halden.agentTeams.search')}
            value={text}
            onChange={(event) => setText(event.target.value)}
          />
          <Button icon={<RefreshCw size={14} />} disabled={loading} onClick={() => void load()}>
            {t('halden.agentTeams.refresh')}
          </Button>
        </div>

        {failure && (
          <div role="alert" className="mb-3 flex min-h-9 items-center gap-2 rounded-8 bg-bad-soft py-1 pr-1 pl-3">
            <p className="min-w-0 flex-1 select-text text-bad text-row wrap-anywhere">
              {failure.message || t('halden.agentTeams.loadFailed')}
            </p>
            <Button look="text" size="small" className="text-bad" onClick={() => void load(failure.cursor)}>
              {t('common.retry')}
            </Button>
          </div>
        )}
        {items.length > 0 && <TeamRows items={items} />}
        {items.length === 0 && !failure && (
          <div className="grid flex-1 place-items-center">
            {loading ? (
              <div role="status">
                <Spinner size={20} />
                <span className="sr-only">{t('halden.agentTeams.loading')}</span>
              </div>
            ) : (
              <EmptyState
                icon={UsersRound}
                title={t(query ? 'halden.agentTeams.noResults' : 'halden.agentTeams.empty')}
              />
            )}
          </div>
        )}
        {nextCursor && (
          <Button className="mt-4 self-center" disabled={loading} onClick={() => void load(nextCursor)}>
            {t('halden.agentTeams.loadMore')}
          </Button>
        )}
      </ScrollingColumn>
    </section>
  );
}

/**
 * Draws the rows and decides for each team whether it can be summoned into the selected workspace.
 */
function TeamRows({ items }: { items: HubAgentItem[] }) {
  const { t } = useTranslation();
  const { setAgentTeamDraft, gotoSession } = useHaldenApp();
  // Undefined when nothing is selected or the selected id is not among the workspaces; then all
  // summon buttons are disabled.
  const workspace = useHalden(({ workspaces, selectedWsId }) => workspaces.find(({ id }) => id === selectedWsId));

  /** Undefined where the team cannot be summoned. */
  function summoning({ slug, name, latestVersion }: HubAgentItem) {
    // Needs a workspace that is not remote and a team with a latest version, because the draft
    // must name both.
    if (!workspace || workspace.workspaceType === 'remote' || !latestVersion) return undefined;
    return () => {
      // The draft fixes the workspace and the version as they are at the click.
      setAgentTeamDraft({ workspaceId: workspace.id, slug, version: latestVersion, displayName: name });
      gotoSession(null);
    };
  }

  return (
    <ExtensionList>
      {items.map((item) => {
        // One value serves as both the handler and the test for disabling, so an enabled button
        // has something to run.
        const summon = summoning(item);
        return (
          <ExtensionListRow
            key={item.slug}
            icon={<UsersRound />}
            name={item.name}
            description={item.description}
            action={
              <Button size="small" disabled={!summon} onClick={summon}>
                {t('halden.agentTeams.summon')}
              </Button>
            }
          />
        );
      })}
    </ExtensionList>
  );
}
