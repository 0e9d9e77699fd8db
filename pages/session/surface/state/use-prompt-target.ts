import { useLayoutEffect } from 'react';
import { useStore } from 'zustand';
import { useWindowEvent } from '../../../shell/base/use-window-event.ts';
import { useHalden } from '../../../shell/state/halden-context.ts';
import { workspaceFolder } from '../../../work-area/model/workspace.ts';
import type { KeptDrafts } from '../../editor/kept-drafts.ts';
import type { Selection } from './use-selection.ts';

/**
 * Where the next prompt will run: in the selected session, or for a new task in the workspace that the user has chosen
 * for it. Without a text for the task, that choice lasts until the selection changes. A text that the user has begun
 * stays with its workspace, whose files it may name and whose rights the user knows.
 */
export function usePromptTarget(selection: Selection, drafts: KeptDrafts) {
  const { workspaceId: chosenId } = useStore(drafts.task);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another session of the same workspace is a selection too.
  useLayoutEffect(() => drafts.noteSelection(selection.workspaceId, selection.sessionId), [drafts, selection.key]);
  useWindowEvent('composer:chooseWorkspace', drafts.chooseWorkspace);
  const chosen = useHalden(({ workspaces }) => workspaces.find(({ id }) => id === chosenId));

  if (!chosen || selection.sessionId !== null) return selection;
  return {
    ...selection,
    workspaceId: chosen.id,
    preset: chosen.preset,
    remote: chosen.workspaceType === 'remote',
    workingDir: workspaceFolder(chosen),
  };
}
