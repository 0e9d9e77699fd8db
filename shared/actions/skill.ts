import type {
  HubDictionaryItem,
  HubPaging,
  HubSkill,
  HubSkillFilter,
  HubSkillVersion,
  HubSource,
  OstrelResult,
  SkillVersionManifest,
} from '../hub.ts';
import type { PlainRequest, Request } from './action.ts';

export const OWN_SKILL_IN_PLACE = 409;

/** A skill of the hub as the pages list it. */
export interface SkillItem {
  /** The slug again. */
  id: string;
  slug: string;
  name: string;
  displayName: string;
  description?: string;
  /** The list of downloaded skills keeps neither group nor labels. */
  group?: HubSkill['group'];
  labels?: unknown[];
  heat: number;
  downloadCount: number;
  installs: number;
  stars: number;
  score: number;
  /** The latest version; in the list of downloaded skills the installed one. */
  version?: string;
  createdAt: string;
  updatedAt: string;
}

export interface SkillDisplayMetadata {
  displayName?: string;
  descriptionZh?: string;
  /** The skill was installed from the hub. */
  fromHub?: true;
}

export interface ImportedSkill {
  name: string;
  targetPath: string;
  repaired: boolean;
}

export interface SkillImportRefusal {
  reason: 'invalid_folder_name' | 'invalid_frontmatter' | 'missing_description' | 'name_mismatch';
  /** Whether a second call with `repairName` would succeed. */
  canRepair: boolean;
  folderName: string;
  frontmatterName?: string;
}

/** The import would replace files of an installed skill that the user has written or changed. */
export interface SkillImportConflict {
  ownSkill: string;
}

type HubRequest<Params, Data> = PlainRequest<Params, OstrelResult<Data>>;

export interface SkillActions {
  getSkillMarketList: HubRequest<HubSkillFilter | undefined, SkillItem[]>;
  getSkillGroups: HubRequest<HubPaging | undefined, HubDictionaryItem[]>;
  getSkillLabels: HubRequest<HubPaging | undefined, HubDictionaryItem[]>;
  /** The names of all groups. */
  getSkillCategories: HubRequest<undefined, string[]>;
  getSkillDetail: HubRequest<HubSource & { skillId: string }, SkillItem>;
  getSkillVersions: HubRequest<HubPaging & { slug: string }, HubSkillVersion[]>;
  getSkillManifest: HubRequest<HubSource & { slug: string; version?: string }, SkillVersionManifest>;
  /**
   * Without a workspace the skill is installed for all of them. Answers with the code `OWN_SKILL_IN_PLACE` when a skill
   * would be replaced that did not come from the hub, or was changed since; `replaceOwn` replaces it.
   */
  downloadSkill: HubRequest<
    HubSource & { skillId: string; workspacePath?: string; version?: string; replaceOwn?: boolean },
    SkillItem
  >;
  getLocalSkills: Request<undefined, SkillItem[]>;
  /** Drops a row from the list of downloaded skills. The skill's files stay. */
  removeLocalSkill: Request<{ name: string }, string>;
  /** `replaceOwn` imports it in spite of a `SkillImportConflict`. */
  'skill:importGlobal': Request<
    { sourcePath: string; repairName: boolean; replaceOwn?: boolean },
    ImportedSkill | SkillImportRefusal | SkillImportConflict
  >;
  /** The keys are paths of "SKILL.md" files. */
  'skill:getDisplayMetadata': Request<{ paths: string[] }, Record<string, SkillDisplayMetadata>>;
  'skill:getGlobalSkillsDir': Request<undefined, string>;
  'skill:deleteGlobal': Request<{ name: string }>;
  'skill:deleteWorkspace': Request<{ workspacePath: string; name: string }>;
  /** Deletes the folder that holds this "SKILL.md". */
  'skill:deleteByPath': Request<{ path: string }>;
}
