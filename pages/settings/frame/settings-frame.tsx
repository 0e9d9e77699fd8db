/*
 * Draws a modal with a title line, a close button, a row of tabs and one area for the current
 * page. The caller owns the choice of tab: it passes `current` and the matching `children`, and a
 * click or key press in the row only reports a key through `onSelect`. Dismissing the dialog and
 * pressing the close button both end in `onClose`.
 */
import { Settings, X } from 'lucide-react';
import type { ComponentType, ReactNode } from 'react';
import { type MessageKey, useTranslation } from '../../shell/base/translation.ts';
import { Dialog } from '../../shell/kit/dialog.tsx';
import { IconButton } from '../../shell/kit/icon-button.tsx';
import { TabRow } from './tab-row.tsx';

export interface SettingsTab<Key extends string = string> {
  key: Key;
  label: MessageKey;
  Page: ComponentType;
}

interface SettingsFrameProps<Key extends string> {
  /**
   * A tab's `Page` is not needed here, because the page arrives ready as `children`.
   */
  tabs: readonly Pick<SettingsTab<Key>, 'key' | 'label'>[];
  current: Key;
  /** The project whose settings these are. */
  project?: string;
  /**
   * Also called when the user clicks the tab that is already current.
   */
  onSelect(key: Key): void;
  onClose(): void;
  /** The page of the current tab. It fills the remaining height and scrolls itself. */
  children: ReactNode;
}

/** The modal that the account settings and the workspace settings share. */
export function SettingsFrame<Key extends string>(props: SettingsFrameProps<Key>) {
  // `current` is also the React key of the tab panel, so a change of tab unmounts the old page and
  // drops its local state.
  const { current, project, onSelect, onClose, children } = props;
  const { t } = useTranslation();
  // The translated label serves twice: as the tab's text and as the accessible name of the panel.
  const tabs = props.tabs.map(({ key, label }) => ({ key, label: t(label) }));
  return (
    <Dialog bare title={t('settings.title')} width={900} onDismiss={onClose}>
      <div className="flex h-17 flex-col items-center gap-1 px-12 pt-4 text-title">
        <Settings size={20} className="shrink-0 text-ink-2" />
        <div className="flex max-w-full gap-2">
          <span aria-hidden="true" className="shrink-0">
            {t('settings.title')}
          </span>
          {project && (
            <span title={project} className="truncate text-ink-3">
              {project}
            </span>
          )}
        </div>
      </div>
      <IconButton title={t('common.close')} className="absolute top-3 right-3" onClick={onClose}>
        <X />
      </IconButton>
      <div className="flex h-[70vh] flex-col">
        <TabRow tabs={tabs} current={current} onSelect={onSelect} className="px-4 max-sm:gap-x-4 sm:px-7" />
        <div
          key={current}
          role="tabpanel"
          aria-label={tabs.find(({ key }) => key === current)?.label}
          className="min-h-0 flex-1"
        >
          {children}
        </div>
      </div>
    </Dialog>
  );
}
