/*
 * Renders one page of the hub's skills under a title, with a search box, filters and a pager.
 * useSkillMarket owns the query and the loaded page, and the controls only call back into it;
 * useSkillDictionaries separately supplies the options of the filters. The caller decides how a
 * skill looks through the card function. A failed dictionary shows as an alert above the list,
 * while a failed list shows inside MarketList, so one can fail while the other still works.
 */
import type { HubSource } from '@velmor/shared/hub';
import { Input, Select } from 'antd';
import { Search, Sparkles } from 'lucide-react';
import type { ReactNode } from 'react';
import { useTranslation } from '../../shell/base/translation.ts';
import { Button } from '../../shell/kit/button.tsx';
import { CenteredSpinner } from '../../shell/kit/centered-spinner.tsx';
import { EmptyState } from '../../shell/kit/empty-state.tsx';
import { ExtensionList } from '../list/extension-list-row.tsx';
import type { MarketSkill } from '../model/skills/skill-records.ts';
import { type SkillMarket, useSkillDictionaries, useSkillMarket } from './use-skill-market.ts';

const MAX_SEARCH_LENGTH = 200;
/**
 * Once five labels are chosen, the select lets no further one be added until one is removed.
 */
const MAX_LABELS = 5;

interface SkillMarketSectionProps extends HubSource {
  title: string;
  /**
   * When set, the group select is not rendered and useSkillMarket puts this group in place of the
   * one in the query.
   */
  groupScope?: string;
  /**
   * Handed straight to map in MarketList, so the element it returns must carry its own key.
   */
  card(skill: MarketSkill): ReactNode;
}

/** The hub's skills under a heading with the search and the filters. */
export function SkillMarketSection({ title, groupScope, source, card }: SkillMarketSectionProps) {
  const { t } = useTranslation();
  const market = useSkillMarket(groupScope, source);
  const { groups, labels, error } = useSkillDictionaries(source);
  // previous and next are undefined where there is no such page. The pager disappears when both
  // are missing, and each button is disabled when its own is missing or a load is running.
  const { query, loading, previous, next } = market;
  return (
    <section aria-label={title} aria-busy={loading} className="flex flex-col gap-2.5">
      <div className="flex flex-wrap items-center gap-2">
        <h2 className="mr-auto font-semibold text-ui max-sm:w-full">{title}</h2>
        <Input
          allowClear
          className="min-w-36 max-w-52 flex-1 max-sm:max-w-none max-sm:basis-full"
          maxLength={MAX_SEARCH_LENGTH}
          prefix={<Search size={14} className="text-ink-3" />}
          aria-label={t('common.search')}
          placeholder={`${t('common.search')} skills...`}
          value={query.text}
          onChange={(event) => market.search(event.target.value)}
        />
        {!groupScope && (
          <Select<string | undefined>
            allowClear
            className="w-36 max-sm:flex-1"
            aria-label={t('halden.skills.groupLabel')}
            placeholder={t('halden.skills.allGroups')}
            options={[...groups, { key: 'ungrouped', name: t('halden.skills.ungrouped') }].map(optionOf)}
            value={query.group}
            onChange={(group) => market.filter({ group })}
          />
        )}
        <Select<string[]>
          allowClear
          mode="multiple"
          className="w-44 max-sm:flex-1"
          maxCount={MAX_LABELS}
          maxTagCount="responsive"
          showSearch={{ optionFilterProp: 'label' }}
          aria-label={t('halden.skills.labelsLabel')}
          placeholder={t('halden.skills.filterLabels')}
          options={labels.map(optionOf)}
          value={query.labels}
          onChange={(chosen) => market.filter({ labels: chosen })}
        />
      </div>
      {error && (
        <p role="alert" className="select-text text-bad text-cap">
          {error}
        </p>
      )}
      <div>
        <MarketList market={market} card={card} />
      </div>
      {(previous || next) && (
        <div className="flex justify-end gap-2">
          <Button size="small" disabled={loading || !previous} onClick={previous}>
            {t('halden.skills.previousPage')}
          </Button>
          <Button size="small" disabled={loading || !next} onClick={next}>
            {t('halden.skills.nextPage')}
          </Button>
        </div>
      )}
    </section>
  );
}

/**
 * Picks one of four views from the market's state; the order of the checks matters.
 */
function MarketList({ market, card }: { market: SkillMarket } & Pick<SkillMarketSectionProps, 'card'>) {
  const { t } = useTranslation();
  const { skills, loading, error, retry } = market;
  // Rows come before the loading check, so during a search or a page change the former rows stay
  // visible. Changing a filter empties the list first, and then the spinner shows.
  if (skills.length > 0) return <ExtensionList>{skills.map(card)}</ExtensionList>;
  if (loading) return <CenteredSpinner />;
  if (!error) {
    return (
      <EmptyState icon={Sparkles} title={t('halden.skills.noSkills')} description={t('halden.skills.noSkillsDesc')} />
    );
  }
  // retry asks for the same page again, with the same text, filters and cursor.
  return (
    <EmptyState failed icon={Sparkles} title={t('halden.skills.loadFailed')} description={error}>
      <Button size="small" onClick={retry}>
        {t('common.retry')}
      </Button>
    </EmptyState>
  );
}

/**
 * The key becomes the value sent to the hub and the name the label, which is what typing in the
 * labels select is matched against. The extra group entry with key "ungrouped" takes the same path
 * and yields the value "ungrouped".
 */
function optionOf({ key, name }: { key: string; name: string }) {
  return { value: key, label: name };
}
