import { useTranslation } from '../base/translation.ts';
import { Spinner } from './spinner.tsx';

/** Fills an area whose content is still loading. */
export function CenteredSpinner() {
  const { t } = useTranslation();
  return (
    <div role="status" aria-label={t('common.loading')} className="grid h-full place-items-center py-8">
      <Spinner size={20} />
    </div>
  );
}
