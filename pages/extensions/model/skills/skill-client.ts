/*
 * Wraps the host's skill actions in typed functions, so callers name neither the action nor the
 * shape of its payload. Each function packs its arguments into one object and hands it to
 * `callHost`. Downloading, importing and deleting add `SILENT`; listing, reading details and
 * revealing a folder do not.
 */
import type { HubPaging, HubSkillFilter, HubSource } from '@velmor/shared/hub';
import { callHost, SILENT } from '../../../shell/host/page-bridge.ts';

// The silent calls are for callers that show a failure in their own toast.

export function requestSkillMarketList(params: HubSkillFilter = {}) {
  return callHost('getSkillMarketList', params);
}

export function requestSkillDetail(skillId: string, params?: HubSource) {
  return callHost('getSkillDetail', { skillId, ...params });
}

export function requestSkillVersions(slug: string, params?: HubPaging) {
  return callHost('getSkillVersions', { slug, ...params });
}

export function requestSkillGroups(params: HubPaging = {}) {
  return callHost('getSkillGroups', params);
}

export function requestSkillLabels(params: HubPaging = {}) {
  return callHost('getSkillLabels', params);
}

export function requestSkillDownload(
  skillId: string,
  workspacePath?: string,
  version?: string,
  params?: HubSource & { replaceOwn?: boolean },
) {
  // `params` is spread last, so its `source` and `replaceOwn` sit beside the skill's id in one
  // flat payload.
  return callHost('downloadSkill', { skillId, workspacePath, version, ...params }, SILENT);
}

/** What the user has agreed to. */
export interface ImportConsent {
  repairName?: boolean;
  replaceOwn?: boolean;
}

export function importGlobalSkill(sourcePath: string, consent: ImportConsent) {
  // `consent` is spread after the default: an empty one sends `repairName: false`, and `{
  // repairName: true }` overrides it.
  return callHost('skill:importGlobal', { sourcePath, repairName: false, ...consent }, SILENT);
}

export function deleteSkillByPath(path: string) {
  return callHost('skill:deleteByPath', { path }, SILENT);
}

export function revealSkill(path: string): void {
  // The promise is dropped, so a caller cannot tell whether the folder was opened.
  void callHost('revealInFinder', { path });
}
