import type { ModelChoice } from '@velmor/shared/agent-server/session';
import type { AgentDefinition, Configuration } from '../configuration/configuration-contract.ts';
import { unlistedModel } from '../configuration/providers.ts';
import { Refusal } from '../refusal.ts';
import type { ModelEndpoint } from './providers/model-protocol.ts';
import type { ModelTraitsCache } from './providers/model-traits.ts';

/** An unknown name is never replaced by the default: an employee's rules hang on it. */
export function chooseAgent({ agents, defaultAgent }: Configuration, name = defaultAgent): AgentDefinition {
  const agent = agents.get(name);
  if (!agent) throw new Refusal('agent_not_found', `The agent "${name}" does not exist`, { agent: name });
  return agent;
}

export function chooseEndpoint(
  { providers }: Configuration,
  choice: ModelChoice | undefined,
  traits: ModelTraitsCache,
): ModelEndpoint {
  if (!choice) throw new Refusal('no_model', 'No model is selected');
  const provider = providers.get(choice.providerID);
  if (!provider) {
    const { providerID } = choice;
    const message = `The model provider "${providerID}" is not set up; choose another model`;
    throw new Refusal('no_model', message, { provider: providerID });
  }
  // Our list may be older than the provider's, who says best which models there are.
  const model = provider.models.get(choice.modelID) ?? unlistedModel(choice.modelID);
  return { provider, model, traits: traits.of(provider, model) };
}

/** The members of a team have their own rules, which are not restricted by their leader's rules. */
export function isTeamMemberOf(caller: AgentDefinition, agent: AgentDefinition): boolean {
  return caller.name.startsWith('velmor-employee-team-') && agent.name.startsWith('velmor-employee-member-');
}
