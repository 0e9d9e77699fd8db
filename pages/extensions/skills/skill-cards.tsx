/*
 * Draws the list rows for skills, one kind for installed skills and one for the hub's. Both build
 * on `ExtensionListRow` and share the way title, description and short facts are chosen; they
 * differ in their actions. The cards hold no state: whether a removal or an installation is
 * running comes in as a prop, and clicks go back through callbacks, except that revealing a folder
 * calls the host directly.
 */
import { Download, FolderOpen, Sparkles, Star, Trash2 } from 'lucide-react';
import { revealText } from '../../shell/base/platform.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { Badge } from '../../shell/kit/badge.tsx';
import { Button } from '../../shell/kit/button.tsx';
import { IconButton } from '../../shell/kit/icon-button.tsx';
import { Spinner } from '../../shell/kit/spinner.tsx';
import { ExtensionListRow } from '../list/extension-list-row.tsx';
import { revealSkill } from '../model/skills/skill-client.ts';
import {
  type InstalledSkill,
  type MarketSkill,
  skillCategoryLabel,
  skillDescription,
  skillTitle,
} from '../model/skills/skill-records.ts';

interface InstalledSkillCardProps {
  item: InstalledSkill;
  /**
   * Turns the bin into a spinner and disables it, so a second click cannot start another removal.
   */
  removing: boolean;
  onRemove(): void;
  onDetail?: () => void;
}

/**
 * Revealing and deleting both need the skill's path. Without one, the folder button is left out
 * and the delete button is disabled.
 */
export function InstalledSkillCard({ item, removing, onRemove, onDetail }: InstalledSkillCardProps) {
  const { t } = useTranslation();
  const { scope, trigger, path } = item;
  return (
    <ExtensionListRow
      icon={<Sparkles />}
      name={skillTitle(item)}
      description={skillDescription(item)}
      onDetail={onDetail}
      action={
        <>
          <Facts facts={[scope.toUpperCase(), trigger && `trigger: ${trigger}`]} />
          {path && (
            <IconButton size={28} title={t(revealText('halden.skills.openInFinder'))} onClick={() => revealSkill(path)}>
              <FolderOpen size={14} />
            </IconButton>
          )}
          <IconButton size={28} title={t('common.delete')} disabled={removing || !path} onClick={onRemove}>
            {removing ? <Spinner size={14} /> : <Trash2 size={14} />}
          </IconButton>
        </>
      }
    />
  );
}

interface MarketSkillCardProps {
  item: MarketSkill;
  installing: boolean;
  /**
   * Takes precedence over `installing`: an installed skill shows a badge where the download button
   * would be, so a busy state is not visible.
   */
  installed: boolean;
  onInstall(): void;
  onDetail(): void;
}

export function MarketSkillCard({ item, installing, installed, onInstall, onDetail }: MarketSkillCardProps) {
  const { t } = useTranslation();
  // A listing without a count is treated as 0, and the stars are then left out.
  const { logoUrl, author, category, stars = 0 } = item;
  // The hub tells its latest version, and the installed one may be older.
  const version = installed ? undefined : item.version;
  // Author, category and version may each be missing; `Facts` drops the gaps. A skill by "Ann"
  // with version "1.1.0" and no category reads "Ann · v1.1.0", and just "Ann" once it is
  // installed.
  return (
    <ExtensionListRow
      icon={logoUrl ? <img src={logoUrl} alt="" className="size-8! rounded-6 object-cover" /> : <SkillFallbackIcon />}
      name={skillTitle(item)}
      description={skillDescription(item)}
      onDetail={onDetail}
      action={
        <>
          <Facts facts={[author, category && skillCategoryLabel(category), version && `v${version}`]} />
          {stars > 0 && <Stars count={stars} />}
          {installed ? (
            <span className="grid min-w-17 justify-center">
              <Badge tone="ok">{t('halden.skills.installed')}</Badge>
            </span>
          ) : (
            <Button size="small" busy={installing} icon={<Download size={14} />} onClick={onInstall}>
              {t('halden.skills.download')}
            </Button>
          )}
        </>
      }
    />
  );
}

/** A light bulb with a heart, for a skill without a logo. */
function SkillFallbackIcon() {
  // Hidden from screen readers, like the logo with its empty `alt`, because the skill's name
  // stands beside it.
  return (
    <svg viewBox="0 0 24 24" aria-hidden className="size-3.75! fill-none stroke-2 stroke-skill-icon">
      <path
        strokeLinecap="round"
        strokeLinejoin="round"
        d="M8.5 16.5c0-2-3.5-3.6-3.5-8a7 7 0 0 1 14 0c0 4.4-3.5 6-3.5 8zM9.5 21h5"
      />
      <path
        className="fill-settings-tab stroke-none"
        d="M12 12.6 8.7 9.3a2 2 0 0 1 2.9-2.9l.4.4.4-.4a2 2 0 0 1 2.9 2.9z"
      />
    </svg>
  );
}

/**
 * Shows the exact count, not the short form, and draws 0 as well. A caller that wants no zero has
 * to check first, as the market card does.
 */
export function Stars({ count }: { count: number }) {
  return (
    <span title="Stars" className="inline-flex items-center gap-1 text-cap text-ink-3 tabular-nums">
      <Star size={12} aria-hidden />
      {count}
    </span>
  );
}

/** Narrow windows leave the room to the name. */
function Facts({ facts }: { facts: (string | undefined)[] }) {
  // Empty and missing facts are removed before joining, so no separator is left over. The joined
  // text is also the tooltip, since the visible line is cut off at its maximum width.
  const text = facts.filter(Boolean).join(' · ');
  return (
    <span title={text} className="mr-1 max-w-48 truncate text-cap text-ink-3 tabular-nums max-sm:hidden">
      {text}
    </span>
  );
}
