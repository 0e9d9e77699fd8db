/*
 * Shows the agents of the selected workspace as selectable cards. Creating and publishing are not
 * done here: each puts a prepared prompt into the composer of a new session, where the user can
 * still edit it. AgentGrid draws what useOwnAgents loads, and the page hands it the prompt starter
 * that its own create button uses.
 */
import { Bot, Plus } from 'lucide-react';
import { useEffect, useState } from 'react';
import type { AgentInfo } from '../../shell/agent-server/server-replies.ts';
import { messageOf } from '../../shell/base/error-message.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { Button } from '../../shell/kit/button.tsx';
import { CenteredSpinner } from '../../shell/kit/centered-spinner.tsx';
import { EmptyState } from '../../shell/kit/empty-state.tsx';
import { PageShell } from '../../shell/kit/page-shell.tsx';
import { toast } from '../../shell/kit/toast.ts';
import { useHalden } from '../../shell/state/halden-context.ts';
import { useLoginOpen } from '../../shell/state/user-provider.tsx';
import { openConsolePage } from '../model/brantle-client.ts';
import { ownAgents } from '../model/teams/own-agents.ts';
import { usePreparedPrompt } from '../skills/use-prepared-prompt.ts';
import { AgentCard, QuickCreateAgentCard } from './agent-cards.tsx';

/**
 * Shared by the button in the page's header and the tile shown when there are no agents. The user
 * is meant to replace the quoted word.
 */
const CREATE_PROMPT = 'Help me create an agent for "something" — what capability does it need, what role does it play';

/** The selected workspace's own agents, as a tab of its settings. The agent itself creates and publishes them. */
export function AgentsPage() {
  const { t } = useTranslation();
  const { token } = useLoginOpen().userInfo;
  const startWithPrompt = usePreparedPrompt();

  // The console page is opened with the login token, so without one the user is asked to log in
  // instead.
  function openConsole(): void {
    if (token) void openConsolePage('/apps', token);
    else toast.warning(t('halden.agents.pleaseLogin'));
  }

  return (
    <PageShell
      description={t('halden.agents.description')}
      actions={
        <>
          <Button onClick={openConsole}>{t('halden.agents.goToBrantle')}</Button>
          <Button look="primary" icon={<Plus size={14} />} onClick={() => startWithPrompt(CREATE_PROMPT)}>
            {t('halden.agents.createAgent')}
          </Button>
        </>
      }
    >
      <AgentGrid startWithPrompt={startWithPrompt} />
    </PageShell>
  );
}

function AgentGrid({ startWithPrompt }: { startWithPrompt(text: string): void }) {
  const { t } = useTranslation();
  const { agents, loading, error } = useOwnAgents();
  // Held by name, so the choice outlasts a reload that brings new agent objects. Choosing the
  // selected card again clears it.
  const [selected, setSelected] = useState<string | null>(null);
  // The spinner is for an empty grid only; when agents are already listed, their cards stay during
  // a reload.
  if (loading && agents.length === 0) return <CenteredSpinner />;
  // An error replaces the whole grid, including the tile for creating an agent.
  if (error) return <EmptyState failed icon={Bot} title={t('halden.agents.loadFailed')} description={error} />;
  return (
    <section>
      <h2 className="mb-2.5 font-semibold text-ui">{`${t('halden.agents.myExperts')} (${agents.length})`}</h2>
      <div className="grid grid-cols-1 gap-3 sm:grid-cols-3">
        {agents.length === 0 && <QuickCreateAgentCard onClick={() => startWithPrompt(CREATE_PROMPT)} />}
        {agents.map((agent) => (
          <AgentCard
            key={agent.name}
            agent={agent}
            displayName={t(`halden.agents.names.${agent.name}`, { defaultValue: agent.name })}
            selected={selected === agent.name}
            onSelect={() => setSelected(selected === agent.name ? null : agent.name)}
            onPublish={() => startWithPrompt(`Publish ${agent.name} to brantle`)}
          />
        ))}
      </div>
    </section>
  );
}

/**
 * Loads the agents anew whenever the client, the workspace or its path changes.
 */
function useOwnAgents() {
  const client = useHalden((halden) => halden.client);
  const workspaceId = useHalden((halden) => halden.selectedWsId);
  // Selects the path itself rather than the workspace, so other changes to the workspace do not
  // cause a reload.
  const path = useHalden(({ workspaces }) => workspaces.find(({ id }) => id === workspaceId)?.path);
  const [state, setState] = useState({ agents: [] as AgentInfo[], loading: true, error: '' });

  useEffect(() => {
    // Without a client or workspace there is nothing to load, so the list is emptied and loading
    // ends. Without this the spinner would stay.
    if (!client || !workspaceId) return setState({ agents: [], loading: false, error: '' });
    let current = true;
    setState(({ agents }) => ({ agents, loading: true, error: '' }));
    // An empty path is passed as undefined. Each handler checks the flag first, so an answer for a
    // workspace that has since been left does not overwrite the newer state.
    client.listAgents(workspaceId, path || undefined).then(
      (agents) => current && setState({ agents: ownAgents(agents), loading: false, error: '' }),
      (error) => current && setState({ agents: [], loading: false, error: messageOf(error) }),
    );
    return () => {
      current = false;
    };
  }, [client, workspaceId, path]);
  return state;
}
