import { Blocks, type LucideIcon } from 'lucide-react';
import { type MessageKey, useTranslation } from '../../base/translation.ts';
import { Button } from '../../kit/button.tsx';
import { EmptyState } from '../../kit/empty-state.tsx';

// These stand in the places of the work area's full pages until those are built, and say so.

interface Closable {
  onClose(): void;
}

export function ExtensionsPage({ onClose }: Closable) {
  return <PlannedView icon={Blocks} title="sidebar.skills" onClose={onClose} />;
}

function PlannedView({ icon, title, onClose }: Closable & { icon: LucideIcon; title: MessageKey }) {
  const { t } = useTranslation();
  return (
    <EmptyState icon={icon} title={t(title)} description={t('frame.notBuiltYet')}>
      <Button size="small" onClick={onClose}>
        {t('common.close')}
      </Button>
    </EmptyState>
  );
}
