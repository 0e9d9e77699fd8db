import type { SkillItem } from '@velmor/shared/actions/skill';
import type { SkillInfo } from '../../../shell/agent-server/server-replies.ts';
import { i18n } from '../../../shell/base/translation.ts';

/** What the detail dialog can show of a skill, installed or not. */
export interface SkillFacts {
  name: string;
  displayName?: string;
  description?: string;
  descriptionZh?: string;
  version?: string;
  scope?: string;
  trigger?: string;
  author?: string;
  category?: string;
  stars?: number;
  score?: number;
  downloadCount?: number;
  logoUrl?: string;
  /** Separated by commas. */
  tags?: string;
}

export type InstalledSkill = SkillInfo & { fromHub?: boolean };
export type MarketSkill = SkillFacts & { key: string };

/** The other spellings that a listing may use. */
interface SnakeCaseFields {
  display_name?: string;
  description_zh?: string;
  download_count?: number;
  logo_url?: string;
}

export function marketSkillOf(item: SkillItem & SkillFacts & SnakeCaseFields): MarketSkill {
  return {
    ...item,
    key: item.slug || String(item.id),
    name: item.name || item.slug,
    displayName: item.displayName || item.display_name,
    descriptionZh: item.descriptionZh || item.description_zh,
    downloadCount: item.downloadCount || item.download_count || 0,
    logoUrl: item.logoUrl || item.logo_url,
  };
}

export function skillTitle({ displayName, name }: SkillFacts): string {
  return displayName || name;
}

export function skillDescription({ descriptionZh, description }: SkillFacts): string | undefined {
  return descriptionZh || description;
}

export function skillCategoryLabel(category: string): string {
  return i18n.t(`halden.skills.categories.${category}`, { defaultValue: category });
}

export function skillFolderName({ path }: InstalledSkill): string | undefined {
  return path.split(/[/\\]/).at(-2);
}

/**
 * By the folder's name, or by a name that differs only in letter case, "_" and "-". A skill that did not come from the
 * hub is another one, whatever its name.
 */
export function isAmongInstalled({ key, name }: MarketSkill, installed: readonly InstalledSkill[]): boolean {
  const bare = (text: string) => text.toLowerCase().replace(/[_-]/g, '');
  return installed.some(
    (skill) => skill.fromHub && (skillFolderName(skill) === key || bare(skill.name) === bare(name)),
  );
}

/** "1.2k" for 1234. */
export function shortCount(count: number): string {
  return count > 1000 ? `${(count / 1000).toFixed(1)}k` : String(Math.round(count));
}
