/*
 * Offers a fixed set of translated job templates in a dialog and hands the chosen one to the
 * parent as a preset. The templates are built from a table of rows during rendering, so their
 * texts follow the current translation. Nothing is saved here: the parent decides what happens
 * with the preset or with the custom choice.
 */
import { CalendarCheck, FileText, Inbox, type LucideIcon, Newspaper, NotebookText, PenLine } from 'lucide-react';
import { type Translate, useTranslation } from '../../shell/base/translation.ts';
import { Dialog } from '../../shell/kit/dialog.tsx';
import type { AutomationPreset } from '../model/cron/job-form.ts';
import { AutomationTitle } from './automation-title.tsx';
import { TemplateCard, TemplateChoices } from './template-choices.tsx';

/** A template of the automations page. The host has other ones, which the sidebar offers. */
interface AutomationTemplate extends AutomationPreset {
  id: string;
  name: string;
  description: string;
  /**
   * A translated text, not derived from cron. Whoever changes a schedule has to change this
   * message in the translations too, or the card announces another time than the job gets.
   */
  cronDisplay: string;
  icon: LucideIcon;
}

interface AutomationTemplatesModalProps {
  open: boolean;
  onClose(): void;
  onSelectTemplate(template: AutomationTemplate): void;
  onSelectCustom(): void;
}

export function AutomationTemplatesModal(props: AutomationTemplatesModalProps) {
  const { open, onClose, onSelectTemplate, onSelectCustom } = props;
  const { t } = useTranslation();
  if (!open) return null;
  return (
    <Dialog title={<AutomationTitle />} width={904} onDismiss={onClose}>
      <TemplateChoices onPickCustom={onSelectCustom}>
        {automationTemplates(t).map((template) => (
          <TemplateCard
            key={template.id}
            icon={template.icon}
            name={template.name}
            description={template.description}
            schedule={template.cronDisplay}
            onClick={() => onSelectTemplate(template)}
          />
        ))}
      </TemplateChoices>
    </Dialog>
  );
}

function automationTemplates(t: Translate): AutomationTemplate[] {
  const weeklyReportPath = t('halden.automations.templates.weeklyReport.outputPath');
  // Columns are id, message key, icon, cron and output path. For example, '30 8 * * 1-5' is 8:30
  // from Monday to Friday, and '0 9,15,21 * * 1-5' is three times on each of those days. The const
  // assertion keeps the message keys as literal types, from which the translation keys below are
  // put together.
  const rows = [
    ['daily-plan', 'dailyPlan', NotebookText, '30 8 * * 1-5', 'plans/daily-{{date}}.md'],
    ['weekly-report', 'weeklyReport', FileText, '0 16 * * 5', weeklyReportPath],
    ['daily-news', 'dailyNews', Newspaper, '30 7 * * 1-5', 'news/ai-daily-{{date}}.md'],
    ['tech-learning', 'techLearning', PenLine, '0 9 * * 3', 'learning/weekly-{{yearWeek}}.md'],
    ['inbox-zero', 'inboxZero', Inbox, '30 17 * * 1-5', undefined],
    ['progress-tracking', 'progressTracking', CalendarCheck, '0 9,15,21 * * 1-5', 'progress/{{date}}.md'],
  ] as const;
  // The host only lists a job's output path, so the prompt has to name it.
  const promptOf = (prompt: string, path?: string) =>
    path ? `${prompt}\n\n${t('halden.automations.templates.saveAs', { path })}` : prompt;
  // The path goes both into the preset and into the prompt, so the two cannot differ. For
  // daily-plan the prompt ends with the saving sentence for plans/daily-{{date}}.md, while
  // inbox-zero has no path and keeps its prompt unchanged.
  return rows.map(([id, key, icon, cron, outputPath]) => ({
    id,
    icon,
    cron,
    outputPath,
    name: t(`halden.automations.templates.${key}.name`),
    description: t(`halden.automations.templates.${key}.description`),
    prompt: promptOf(t(`halden.automations.templates.${key}.prompt`), outputPath),
    cronDisplay: t(`halden.automations.templates.${key}.cronDisplay`),
    source: { type: 'template', templateId: id },
  }));
}
