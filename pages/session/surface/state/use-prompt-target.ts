import { useLayoutEffect } from 'react';
import { useStore } from 'zustand';
import { useWindowEvent } from '../../../shell/base/use-window-event.ts';
import { useHalden } from '../../../shell/state/halden-context.ts';
import { useHaldenApp } from '../../../shell/state/work-page-state.tsx';
import { workspaceFolder } from '../../../work-area/model/workspace.ts';
import type { Drafts } from '../../editor/drafts.ts';
import type { Selection } from './use-selection.ts';

/**
 * Where the next prompt will run: in the selected session, or for a new task in the project that was chosen below the
 * field, else in the selected one. A team is always for the selected one.
 */
export function usePromptTarget(selection: Selection, drafts: Drafts) {
  const { agentTeamDraft } = useHaldenApp();
  // biome-ignore lint/correctness/useExhaustiveDependencies: another session of the same workspace is a selection too.
  useLayoutEffect(() => drafts.noteSelection(), [drafts, selection.key]);
  // The user has named the project in which to begin, and it is selected now.
  useWindowEvent('composer:chooseWorkspace', () => drafts.choose(null, { workspaceId: undefined }));
  const chosenId = useStore(drafts.choices, () => drafts.choicesOf(null).workspaceId);
  const chosen = useHalden(({ workspaces }) => workspaces.find(({ id }) => id === chosenId));

  const hasTeam = agentTeamDraft?.workspaceId === selection.workspaceId;
  if (!chosen || selection.sessionId !== null || hasTeam) return selection;
  return {
    ...selection,
    workspaceId: chosen.id,
    preset: chosen.preset,
    remote: chosen.workspaceType === 'remote',
    workingDir: workspaceFolder(chosen),
  };
}
