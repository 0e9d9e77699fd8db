/*
 * Gathers what a prompt is made with and turns the editor's parts into a request. The selection
 * and the drafts first give a target, the selected session or a project chosen for a new task, and
 * agents, recent files, skills and menu lists are looked up for that target rather than for the
 * raw selection. One Drafts object serves the hooks called here and the composers that receive it.
 * A choice that is stored with a waiting prompt goes before the current one, but a locked agent
 * goes before both.
 */
import type { SelectedModel } from '@velmor/shared/actions/work';
import { useEffect, useMemo, useState } from 'react';
import { confirmLeaveWhileRecording } from '../../../classic-chat/dictation/active-recorder.ts';
import type { WorkspaceSkill } from '../../../conversation/model/workspace-skill.ts';
import { useStableCallback } from '../../../shell/base/stable-callback.ts';
import { useWindowEvent } from '../../../shell/base/use-window-event.ts';
import { rendererLogger } from '../../../shell/host/page-logger.ts';
import { useHaldenStore } from '../../../shell/state/halden-context.ts';
import { useHaldenApp } from '../../../shell/state/work-page-state.tsx';
import { SidebarNavigation } from '../../../work-area/sidebar/sidebar-navigation.ts';
import { useRecentFiles } from '../../composer/use-recent-files.ts';
import { Drafts } from '../../editor/drafts.ts';
import { withSmallerPictures } from '../../editor/smaller-pictures.ts';
import type { EditorPart } from '../../model/prompt/editor-parts.ts';
import { buildPromptRequest } from '../../model/prompt/prompt-assembly.ts';
import type { PromptChoices } from '../../model/prompt/prompt-queue.ts';
import type { CapabilityCategory } from '../../model/prompt/recent-capabilities.ts';
import type { RuntimeState } from '../../model/runtime/runtime-state.ts';
import {
  listAgents,
  listCommands,
  listMcps,
  listSkills,
  searchFiles,
} from '../../model/surface/composer-catalogues.ts';
import { useSessionAgent } from '../../pickers/use-session-agent.ts';
import { useSessionModel } from '../../pickers/use-session-model.ts';
import { usePromptTarget } from './use-prompt-target.ts';
import type { Selection } from './use-selection.ts';

/** Begins the shortcuts that end the program, which then closes the page without "pagehide". */
const ENDING_KEY = /^(?:Control|Alt|Meta)$/;
/**
 * One shared array, so a workspace whose skills are not known yet gets the same reference on every
 * render.
 */
const NO_SKILLS: WorkspaceSkill[] = [];

export type PromptSetup = ReturnType<typeof usePromptSetup>;

/** What a prompt is made with, in a new session as in an open one: model, agent, skills and recent files. */
export function usePromptSetup(selection: Selection, runtime: RuntimeState, onPickModel: () => void) {
  const { setAgentTeamDraft } = useHaldenApp();
  // The initialiser runs for the first render only, so the same drafts live as long as the
  // component does.
  const [drafts] = useState(() => new Drafts());
  useEffect(() => {
    // The controller itself serves as the listeners' options, because addEventListener reads its
    // `signal`. One abort then removes both.
    const listening = new AbortController();
    addEventListener('pagehide', drafts.storeNow, listening);
    // Stores as soon as the modifier goes down, before the second key of a shortcut: "Control"
    // matches, a plain "q" does not.
    addEventListener('keydown', ({ key }) => ENDING_KEY.test(key) && drafts.storeNow(), listening);
    return () => {
      listening.abort();
      drafts.release();
    };
  }, [drafts]);
  // Gives the fork the choices of the session that it came from.
  useWindowEvent('session:forked', (fork) => drafts.choose(fork.forkId, drafts.choicesOf(fork.sessionId)));
  // Comes before the lookups below: for a new task it can name another workspace and folder than
  // the selection does.
  const target = usePromptTarget(selection, drafts);
  const { client, workspaceId, sessionId, preset, workingDir } = target;
  const models = useSessionModel(sessionId, drafts);
  const { session, digitalEmployeeWorkItem: workItem } = runtime;
  const agents = useSessionAgent({ workspaceId, sessionId, session, preset, workItem, drafts });
  const { recentFiles, pushUsed } = useRecentFiles(runtime.messages, workspaceId, workingDir);
  const { model, providers } = models;
  const { agent, lockedAgent } = agents;

  const onAgentChange = useStableCallback((name: string) => {
    if (lockedAgent) return;
    // A team brings its own agent, which would win over the picked one when the session is
    // created, so the team goes first.
    setAgentTeamDraft(null);
    agents.choose(name);
  });

  return {
    target,
    drafts,
    models,
    agents,
    /** What a prompt that is written now is sent with. */
    choices: { agent, model } satisfies PromptChoices,
    skills: useKnownSkills(target),
    recentFiles,
    /** The properties that both composers share. Each keeps its identity while an answer streams. */
    composerProps: {
      ...useCatalogues(target),
      modelLabel: labelOf(model),
      replacedModelLabel: labelOf(models.replaced),
      onAcceptModel: models.acceptReplacement,
      onPickModel,
      workspaceRoot: workingDir,
      recentFiles,
      drafts,
      selectedAgent: lockedAgent?.id ?? agent,
      agentDisplayName: lockedAgent?.name,
      agentLocked: Boolean(lockedAgent),
      onAgentChange,
    },
    /** A prompt that has waited has its own choices. */
    async buildPrompt(
      parts: readonly EditorPart[],
      session: { workspaceId: string; directory?: string },
      choices?: PromptChoices,
    ) {
      const own = choices?.model;
      // Time can pass here. Callers that act on the selection afterwards have to check that it is
      // still the same.
      const sent = await withSmallerPictures(parts, workingDir);
      // Example: a prompt that waited with agent "plan" keeps it although "velmor" is picked now.
      // Its model is kept too, unless that model is gone; then the current one is used.
      return buildPromptRequest(sent, {
        ...session,
        client,
        model: own && !models.isGone(own) ? own : model,
        providers,
        agent: lockedAgent?.id ?? choices?.agent ?? agent,
      });
    },
    recordUsedFiles(parts: readonly EditorPart[]) {
      // Parts without a path, such as plain text, leave the recent files as they are.
      for (const part of parts) if (part.type === 'file' && part.path) pushUsed(part.path);
    },
  };
}

/**
 * An empty display name falls through to the model's id: `{ displayName: '', model: 'p/picked' }`
 * gives "p/picked". Null gives undefined.
 */
export const labelOf = (model: SelectedModel | null) => model?.displayName || model?.model;

/** The lists behind the composer's menus. */
function useCatalogues({ client, workspaceId, workingDir, remote }: Selection) {
  const { openExtensionsPage, openSettings } = useHaldenApp();
  const halden = useHaldenStore();
  // Depends on the single fields, because the target can be a new object on each render. With the
  // object as dependency, the composers would get new functions each time.
  return useMemo(() => {
    const scope = { client, workspaceId, directory: workingDir || undefined, remote };
    return {
      searchFiles: (query: string) => searchFiles(scope, query),
      listAgents: () => listAgents(scope),
      listCommands: () => listCommands(scope),
      listSkills: () => listSkills(scope),
      listMcps: () => listMcps(scope),
      onManageCapabilities(kind: CapabilityCategory, awaitsConsent: boolean) {
        if (!awaitsConsent) return openExtensionsPage(kind);
        // The settings show the selected workspace, and a new task may be for another one.
        new SidebarNavigation(halden, confirmLeaveWhileRecording).select(workspaceId);
        openSettings('mcp');
      },
    };
  }, [client, workspaceId, workingDir, remote, openExtensionsPage, openSettings, halden]);
}

/** The workspace's skills, by which mentions in prompts are recognised. */
function useKnownSkills({ client, workspaceId }: Selection): WorkspaceSkill[] {
  const [known, setKnown] = useState({ workspaceId, skills: NO_SKILLS });
  // These two pages install and delete skills, so the list is read again when they close.
  const { extensionsPageOpen, settingsOpen } = useHaldenApp();
  const managing = extensionsPageOpen || settingsOpen;
  useEffect(() => {
    // Opening one of the pages also runs the cleanup below, so an answer that is still under way
    // is dropped. Closing it changes `managing` and starts a new read.
    if (managing) return;
    let wanted = true;
    listSkills({ client, workspaceId }).then(
      (skills) => wanted && setKnown({ workspaceId, skills }),
      (error) => rendererLogger.warn('[SessionSurface] Loading the skills failed', error),
    );
    return () => {
      // Without this, a slow answer for the previous workspace could replace the list of the
      // current one.
      wanted = false;
    };
  }, [client, workspaceId, managing]);
  // Right after a change from ws_1 to ws_2, `known` still holds the skills of ws_1, which must not
  // be matched here. During a new read for the same workspace, or after a failed one, the earlier
  // list stays in use.
  return known.workspaceId === workspaceId ? known.skills : NO_SKILLS;
}
