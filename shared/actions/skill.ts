import type { UntypedRequests } from './action.ts';

export type SkillActions = UntypedRequests<
  | 'skill:importGlobal'
  | 'skill:getDisplayMetadata'
  | 'skill:getGlobalSkillsDir'
  | 'skill:deleteGlobal'
  | 'skill:deleteWorkspace'
  | 'skill:deleteByPath'
  | 'getSkillMarketList'
  | 'getSkillGroups'
  | 'getSkillLabels'
  | 'getSkillDetail'
  | 'getSkillVersions'
  | 'getSkillManifest'
  | 'getSkillCategories'
  | 'downloadSkill'
  | 'getLocalSkills'
  | 'removeLocalSkill'
>;
