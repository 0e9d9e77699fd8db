/*
 * Connects the app's skill actions to the skill manager and to the functions that delete skills or
 * read their display metadata. Most handlers only tidy the message's fields and pass them on. The
 * deletions report failure by throwing, so they run through a wrapper that turns the outcome into
 * an action result.
 */
import { mkdir } from 'node:fs/promises';
import type { ActionResult } from '@velmor/shared/action-message';
import { messageOf } from '../../core/base/error-message.ts';
import { firstText } from '../../core/base/json-texts.ts';
import type { ActionDispatcher } from '../../core/channel/action-dispatcher.ts';
import { success } from '../../core/channel/action-results.ts';
import { deleteGlobalSkill, deleteSkillByPath, deleteWorkspaceSkill } from './skill-deletion.ts';
import { displayMetadataOf } from './skill-front-matter.ts';
import type { SkillManager } from './skill-manager.ts';

export function registerSkillActions(actions: ActionDispatcher, skills: SkillManager): void {
  actions.on('getSkillMarketList', (filter) => skills.getSkillList(filter));
  actions.on('getSkillGroups', (paging) => skills.getSkillGroups(paging));
  actions.on('getSkillLabels', (paging) => skills.getSkillLabels(paging));
  actions.on('getSkillCategories', () => skills.getCategories());
  actions.on('getSkillDetail', ({ skillId, source }) => skills.getSkillDetail(String(skillId), { source }));
  actions.on('getSkillVersions', ({ slug, ...paging }) => skills.getSkillVersions(String(slug), paging));
  // An empty version is passed on as undefined, that is, as no version given.
  actions.on('getSkillManifest', ({ slug, version, source }) =>
    skills.getSkillManifest(String(slug), version || undefined, { source }),
  );
  // A missing id becomes an empty text here, where `String` alone would give "undefined". Only a
  // literal `true` permits replacing the user's own files; "true" or 1 does not.
  actions.on('downloadSkill', ({ skillId, workspacePath, version, source, replaceOwn }) =>
    skills.downloadSkill(String(skillId ?? ''), workspacePath, version, { source, replaceOwn: replaceOwn === true }),
  );
  actions.on('getLocalSkills', () => skills.getLocalSkills());
  actions.on('removeLocalSkill', ({ name }) => skills.removeLocalSkill(name));

  actions.on('skill:importGlobal', ({ sourcePath, repairName, replaceOwn }) =>
    skills.importGlobalSkill(firstText(sourcePath), repairName === true, replaceOwn === true),
  );
  actions.on('skill:getDisplayMetadata', ({ paths }) => success(displayMetadataOf(paths, skills.globalSkillsFolder)));
  // The folder is created before its path is returned, so the receiver can open it at once. An
  // existing folder is no error.
  actions.on('skill:getGlobalSkillsDir', () => {
    const folder = skills.globalSkillsFolder;
    return mkdir(folder, { recursive: true }).then(() => success(folder), failure);
  });

  actions.on('skill:deleteGlobal', ({ name }) =>
    deleting(() => deleteGlobalSkill(skills.globalSkillsFolder, firstText(name))),
  );
  actions.on('skill:deleteWorkspace', ({ workspacePath, name }) =>
    deleting(() => deleteWorkspaceSkill(firstText(workspacePath), firstText(name))),
  );
  actions.on('skill:deleteByPath', ({ path }) => deleting(() => deleteSkillByPath(firstText(path))));
}

/**
 * Takes a function, not a promise, so that an error thrown while the arguments are prepared is
 * caught as well.
 */
async function deleting(run: () => Promise<void>): Promise<ActionResult<null>> {
  try {
    await run();
    return { code: 0, msg: 'deleted', data: null };
  } catch (error) {
    return failure(error);
  }
}

/**
 * The code -1 tells a failure from the 0 of a finished deletion.
 */
function failure(error: unknown): ActionResult<never> {
  return { code: -1, msg: messageOf(error), data: null };
}
