import { useState } from 'react';
import { useHalden } from '../../../shell/state/halden-context.ts';
import { useHaldenApp } from '../../../shell/state/work-page-state.tsx';
import { workspaceFolder } from '../../../work-area/model/workspace.ts';
import type { Selection } from './use-selection.ts';

export type PromptTarget = ReturnType<typeof usePromptTarget>;

/**
 * Where the next prompt will run: in the selected session, or for a new task in the workspace that the user has chosen
 * under the composer. That choice lasts until the selection changes.
 */
export function usePromptTarget(selection: Selection) {
  const { agentTeamDraft } = useHaldenApp();
  const [choice, setChoice] = useState<{ for: string; workspaceId: string } | null>(null);
  if (choice && choice.for !== selection.key) setChoice(null);
  // A team is summoned into the workspace for which it was chosen.
  const teamChosen = agentTeamDraft?.workspaceId === selection.workspaceId;
  const chosen = useHalden(({ workspaces }) => workspaces.find(({ id }) => id === choice?.workspaceId));

  const choose = (workspaceId: string) => setChoice({ for: selection.key, workspaceId });
  if (!chosen || teamChosen || choice?.for !== selection.key) return { ...selection, choose };
  return {
    ...selection,
    choose,
    workspaceId: chosen.id,
    preset: chosen.preset,
    remote: chosen.workspaceType === 'remote',
    workingDir: workspaceFolder(chosen),
  };
}
