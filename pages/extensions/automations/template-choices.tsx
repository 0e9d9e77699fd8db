/*
 * Shows two groups of cards in one scrolling column: the templates passed in as `children`, and a
 * fixed card for a custom job. `TemplateCard` draws the fixed card and is exported so that the
 * template cards can look the same. No choice is stored here; a click only calls the handler of
 * its card.
 */
import { Clock, type LucideIcon, Plus } from 'lucide-react';
import type { ReactNode } from 'react';
import { useTranslation } from '../../shell/base/translation.ts';
import { ScrollingColumn } from '../../shell/kit/scrolling-column.tsx';

const HEADING = 'mt-4 mb-2 text-cap text-ink-3';
/**
 * One column on narrow windows, two from the `sm` breakpoint on. Both groups use it, so the custom
 * card keeps the width of a template card although it stands alone.
 */
const GRID = 'grid grid-cols-1 gap-3 sm:grid-cols-2';

/** The cards of the templates, and below them the card for a job of the user's own. */
export function TemplateChoices({ children, onPickCustom }: { children: ReactNode; onPickCustom(): void }) {
  const { t } = useTranslation();
  // The negative margin outside and the padding inside cancel out, so the cards stay in line with
  // the rest of the dialog.
  return (
    // The column reaches into the dialog's margin, over which its scroll bar lies.
    <div className="-mx-4">
      <ScrollingColumn className="px-4 pb-1" scrollAreaClassName="h-auto max-h-[calc(100vh-10rem)]">
        <h3 className={HEADING}>{t('halden.automations.chooseTemplate')}</h3>
        <div className={GRID}>{children}</div>
        <h3 className={HEADING}>{t('halden.automations.chooseCustom')}</h3>
        <div className={GRID}>
          <TemplateCard
            icon={Plus}
            name={t('halden.automations.addJob')}
            description={t('halden.automations.fillJobDetails')}
            schedule={t('halden.automations.setFrequency')}
            onClick={onPickCustom}
          />
        </div>
      </ScrollingColumn>
    </div>
  );
}

interface TemplateCardProps {
  icon: LucideIcon;
  name: string;
  description: string;
  /**
   * Plain text beside the clock; the custom card puts an instruction here instead of a time.
   */
  schedule: string;
  onClick(): void;
}

/**
 * The whole card is one button, so its parts are `span`s, as HTML allows no block elements in a
 * button. `min-w-0` lets the text column shrink, without which a long name would widen the card
 * instead of being cut off.
 */
export function TemplateCard({ icon: Icon, name, description, schedule, onClick }: TemplateCardProps) {
  return (
    <button
      type="button"
      onClick={onClick}
      className="flex items-start gap-3 rounded-12 border border-line p-4 text-left transition-colors hover:border-line-2 hover:bg-hover"
    >
      <span className="grid size-9 shrink-0 place-items-center rounded-8 bg-surface-3 text-ink-2">
        <Icon size={20} />
      </span>
      <span className="grid min-w-0">
        <span className="truncate font-medium text-ui">{name}</span>
        <span className="line-clamp-2 text-ink-2 text-row">{description}</span>
        <span className="mt-1.5 flex gap-1 text-cap text-ink-3">
          <Clock size={12} className="mt-0.75 shrink-0" />
          {schedule}
        </span>
      </span>
    </button>
  );
}
