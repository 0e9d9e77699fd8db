/*
 * Lists the installed skills, shortened to a number of rows that the caller sets, with a button to
 * show the rest. The skills, the loading state and the removal come from the caller in
 * `installed`; only whether the list is expanded is kept here. A spinner, an error or an empty
 * state can take the list's place.
 */
import { ChevronDown, ChevronUp, Sparkles } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from '../../shell/base/translation.ts';
import { Button } from '../../shell/kit/button.tsx';
import { CenteredSpinner } from '../../shell/kit/centered-spinner.tsx';
import { EmptyState } from '../../shell/kit/empty-state.tsx';
import { ExtensionList } from '../list/extension-list-row.tsx';
import type { InstalledSkill } from '../model/skills/skill-records.ts';
import { InstalledSkillCard } from './skill-cards.tsx';
import type { InstalledSkills } from './use-installed-skills.ts';

interface InstalledSkillListProps {
  installed: InstalledSkills;
  /** How many rows show until the list is expanded. */
  collapsedRows: number;
  emptyHint?: string;
  /**
   * When it is missing, the rows get undefined and not a function that does nothing, so a row can
   * tell that there are no details to open.
   */
  onDetail?: (skill: InstalledSkill) => void;
}

export function InstalledSkillList({ installed, collapsedRows, emptyHint, onDetail }: InstalledSkillListProps) {
  const { t } = useTranslation();
  const [expanded, setExpanded] = useState(false);
  const { skills, loading, error, removing, askToRemove } = installed;
  // The spinner is for a load with nothing to show yet. A reload keeps the present rows in place.
  if (loading && skills.length === 0) return <CenteredSpinner />;
  // Checked before the empty list, so a failed load is not reported as having no skills. An error
  // also replaces rows that were already loaded.
  if (error) return <EmptyState failed icon={Sparkles} title={t('halden.skills.loadFailed')} description={error} />;
  if (skills.length === 0) {
    return <EmptyState icon={Sparkles} title={t('halden.skills.noLocalSkills')} description={emptyHint} />;
  }

  // Does not depend on `expanded`, so the button remains for collapsing. Eight skills and five
  // rows give 3, shown as "(3)"; three skills give -2, and no button appears.
  const hidden = skills.length - collapsedRows;
  const Chevron = expanded ? ChevronUp : ChevronDown;
  return (
    <div>
      <ExtensionList>
        {(expanded ? skills : skills.slice(0, collapsedRows)).map((skill) => (
          <InstalledSkillCard
            key={`${skill.scope}:${skill.name}`}
            item={skill}
            removing={removing?.path === skill.path}
            onRemove={() => askToRemove(skill)}
            onDetail={onDetail && (() => onDetail(skill))}
          />
        ))}
      </ExtensionList>
      {hidden > 0 && (
        <Button
          look="text"
          size="small"
          aria-expanded={expanded}
          className="mt-2 ml-1.5 text-ink-2"
          onClick={() => setExpanded(!expanded)}
        >
          {expanded ? t('halden.skills.collapse') : `${t('halden.skills.more')} (${hidden})`}
          <Chevron size={12} />
        </Button>
      )}
    </div>
  );
}
