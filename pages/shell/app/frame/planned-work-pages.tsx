import { Blocks, Clock, type LucideIcon, Settings } from 'lucide-react';
import { type MessageKey, useTranslation } from '../../base/translation.ts';
import { Button } from '../../kit/button.tsx';
import { Dialog } from '../../kit/dialog.tsx';
import { EmptyState } from '../../kit/empty-state.tsx';
import { useHaldenApp } from '../../state/work-page-state.tsx';

// These stand in the places of the work area's full pages until those are built, and say so.

interface Closable {
  onClose(): void;
}

export function ExtensionsPage({ onClose }: Closable) {
  return <PlannedView icon={Blocks} title="sidebar.skills" onClose={onClose} />;
}

export function AutomationsPage({ onClose }: Closable) {
  return <PlannedView icon={Clock} title="sidebar.automations" onClose={onClose} />;
}

export function SettingsDialog() {
  const { t } = useTranslation();
  const { settingsOpen, closeSettings } = useHaldenApp();
  if (!settingsOpen) return null;
  return (
    <Dialog bare title={t('settings.title')} width={420} onDismiss={closeSettings}>
      <PlannedView icon={Settings} title="settings.title" onClose={closeSettings} />
    </Dialog>
  );
}

function PlannedView({ icon, title, onClose }: Closable & { icon: LucideIcon; title: MessageKey }) {
  const { t } = useTranslation();
  return (
    <EmptyState icon={icon} title={t(title)} description={t('frame.notBuiltYet')}>
      <Button data-autofocus size="small" onClick={onClose}>
        {t('common.close')}
      </Button>
    </EmptyState>
  );
}
