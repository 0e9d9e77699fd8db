import { Clock } from 'lucide-react';
import { type MessageKey, useTranslation } from '../../shell/base/translation.ts';

/** The title of the dialogs that make a job. */
export function AutomationTitle({ text = 'halden.automations.title' }: { text?: MessageKey }) {
  const { t } = useTranslation();
  return (
    <span className="flex items-center gap-2">
      <Clock className="text-ink-2" />
      {t(text)}
    </span>
  );
}
