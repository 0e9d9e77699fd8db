/*
 * Shows a skill's details in a dialog, in a plain form and in one for hub skills that adds the
 * published versions. The hub form wraps the plain one and passes the versions as children, so
 * both share the title, summary and descriptions. `useHubSkillDetail` supplies the skill, its
 * versions and the loading of more; a chosen version goes back to the caller through `onDownload`.
 */
import type { HubSkillVersion, HubSource } from '@velmor/shared/hub';
import { Download, Sparkles } from 'lucide-react';
import type { ReactNode } from 'react';
import { i18n, useTranslation } from '../../shell/base/translation.ts';
import { Badge } from '../../shell/kit/badge.tsx';
import { Button } from '../../shell/kit/button.tsx';
import { CenteredSpinner } from '../../shell/kit/centered-spinner.tsx';
import { Dialog } from '../../shell/kit/dialog.tsx';
import {
  type MarketSkill,
  type SkillFacts,
  shortCount,
  skillCategoryLabel,
  skillDescription,
  skillTitle,
} from '../model/skills/skill-records.ts';
import { Stars } from './skill-cards.tsx';
import { useHubSkillDetail } from './use-hub-skill-detail.ts';

interface SkillDetailDialogProps {
  skill: SkillFacts;
  onClose(): void;
  /**
   * Placed below the descriptions, inside the same scrolling area.
   */
  children?: ReactNode;
}

export function SkillDetailDialog({ skill, onClose, children }: SkillDetailDialogProps) {
  const title = (
    <span className="flex items-center gap-2 pr-8 wrap-anywhere">
      <Sparkles size={16} aria-hidden className="shrink-0 text-ink-2" />
      {skillTitle(skill)}
    </span>
  );
  // The Chinese description is preferred. If it exists and differs from `description`, the latter
  // follows in a quieter style; if it is missing, the two are equal and the text appears once.
  const description = skillDescription(skill);
  return (
    <Dialog title={title} width={560} onDismiss={onClose}>
      <div className="grid max-h-[65vh] select-text grid-cols-1 gap-3 overflow-y-auto wrap-anywhere">
        <SkillSummary skill={skill} />
        {description && <p className="whitespace-pre-line text-pretty text-ui">{description}</p>}
        {skill.description && skill.description !== description && (
          <p className="whitespace-pre-line text-pretty text-ink-3 text-row">{skill.description}</p>
        )}
        {children}
      </div>
    </Dialog>
  );
}

interface HubSkillDialogProps extends HubSource {
  listed: MarketSkill;
  /**
   * Disables the download button of every version, not just the one that was chosen.
   */
  downloading: boolean;
  /**
   * Gets the skill with `version` replaced by that of the clicked row, so an older version can be
   * downloaded too.
   */
  onDownload(skill: MarketSkill): void;
  onClose(): void;
}

/** The same for a skill of the hub, with its published versions. */
export function HubSkillDialog({ listed, source, downloading, onDownload, onClose }: HubSkillDialogProps) {
  const { t } = useTranslation();
  // The error, the versions and the spinner are shown independently: a failure leaves the versions
  // already loaded in place. The button for more exists only while `loadMore` is given, and is
  // disabled during a load.
  const { skill, versions, loading, error, loadMore } = useHubSkillDetail(listed, source);
  return (
    <SkillDetailDialog skill={skill} onClose={onClose}>
      <h3 className="mt-2 font-semibold text-row">{t('halden.skills.publishedVersions')}</h3>
      {error && (
        <p role="alert" className="rounded-8 bg-bad-soft px-3 py-2 text-bad text-row">
          {error}
        </p>
      )}
      <ul className="divide-y divide-line rounded-12 border border-line empty:hidden">
        {versions.map((entry) => (
          <VersionRow
            key={entry.version}
            entry={entry}
            disabled={downloading}
            onDownload={() => onDownload({ ...skill, version: entry.version })}
          />
        ))}
      </ul>
      {loading && <CenteredSpinner />}
      {loadMore && (
        <Button size="small" className="justify-self-center" disabled={loading} onClick={loadMore}>
          {t('halden.skills.more')}
        </Button>
      )}
    </SkillDetailDialog>
  );
}

function SkillSummary({ skill }: { skill: SkillFacts }) {
  const { t } = useTranslation();
  // The defaults let a skill that lacks these fields, such as an installed one, pass through the
  // same code without checks.
  const { author, category, version, scope, trigger, tags = '', score = 0, downloadCount = 0, stars = 0 } = skill;
  const facts = [
    author && `${t('halden.skills.author')}: ${author}`,
    category && `${t('halden.skills.category')}: ${skillCategoryLabel(category)}`,
    version && `${t('halden.skills.version')}: ${version}`,
    scope?.toUpperCase(),
  ];
  // The empty array drops blank entries, and the set drops repeats, which would otherwise give two
  // badges the same key. "a, b,,a" gives a and b.
  const tagNames = new Set(tags.split(',').flatMap((tag) => tag.trim() || []));
  // Empty children are hidden so that they leave no gap in the grid, as when a skill has no facts
  // or no tags. The numbers appear together once one of them is not 0: a score of 0 with 1234
  // downloads shows "0" and "1.2k".
  return (
    <div className="grid gap-2 text-ink-3 text-row *:empty:hidden">
      <p>{facts.filter(Boolean).join(' · ')}</p>
      {[score, downloadCount, stars].some(Boolean) && (
        <p className="flex flex-wrap gap-x-4 tabular-nums">
          <span>{`${t('halden.skills.score')} ${shortCount(score)}`}</span>
          <span>{`${t('halden.skills.downloads')} ${shortCount(downloadCount)}`}</span>
          <Stars count={stars} />
        </p>
      )}
      <div className="flex flex-wrap gap-1">
        {[...tagNames].map((tag) => (
          <Badge key={tag} tone="neutral">
            {tag}
          </Badge>
        ))}
      </div>
      {trigger && <p>{`${t('halden.skills.trigger')}: ${trigger}`}</p>}
    </div>
  );
}

interface VersionRowProps {
  entry: HubSkillVersion;
  disabled: boolean;
  onDownload(): void;
}

/**
 * The date is written in the language of the interface, which may differ from the system's. Date
 * and changelog are left out when the hub gives none. The line breaks of the changelog are kept.
 */
function VersionRow({ entry: { version, publishedAt, changelog }, disabled, onDownload }: VersionRowProps) {
  const { t } = useTranslation();
  return (
    <li className="flex items-center gap-3 px-4 py-2.5">
      <div className="min-w-0 flex-1">
        <p className="flex flex-wrap items-baseline gap-x-2 tabular-nums">
          <span className="font-medium text-ui">{version}</span>
          {publishedAt && (
            <span className="text-cap text-ink-3">{new Date(publishedAt).toLocaleDateString(i18n.language)}</span>
          )}
        </p>
        {changelog && <p className="whitespace-pre-line text-ink-2 text-row">{changelog}</p>}
      </div>
      <Button size="small" icon={<Download size={14} />} disabled={disabled} onClick={onDownload}>
        {t('halden.skills.download')}
      </Button>
    </li>
  );
}
