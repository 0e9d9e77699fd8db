/*
 * Leads from a grid of host templates to the job editor inside a single dialog. The preset state
 * decides which of the two is shown: null means the grid, anything else opens the editor filled
 * with it. Picking a template first asks the host for a preview with the default field values,
 * while the custom choice opens the editor at once. Failed requests are logged and replaced by
 * fallbacks, so the dialog remains usable without the host's templates.
 */
import type { CronJob, CronTemplate } from '@velmor/shared/actions/cron';
import {
  Activity,
  BookOpen,
  CalendarDays,
  CircleCheck,
  Inbox,
  type LucideIcon,
  Sparkles,
  TrendingUp,
  Users,
} from 'lucide-react';
import { useEffect, useState } from 'react';
import { useTranslation } from '../../shell/base/translation.ts';
import { rendererLogger } from '../../shell/host/page-logger.ts';
import { Dialog } from '../../shell/kit/dialog.tsx';
import { useTypedInput } from '../../shell/kit/typed-input.ts';
import type { AutomationPreset } from '../model/cron/job-form.ts';
import { cronToText } from '../model/cron/run-texts.ts';
import { cronClient } from '../model/cron-client.ts';
import { AutomationEditor } from './automation-editor.tsx';
import { AutomationTitle } from './automation-title.tsx';
import { TemplateCard, TemplateChoices } from './template-choices.tsx';

/**
 * The host may send more templates, but those after the sixth are not offered.
 */
const SHOWN_TEMPLATES = 6;
/**
 * Maps the icon names sent by the host to components. CheckCircle2 needs its own entry because the
 * component is imported under another name. TemplateGrid shows Sparkles for a name that is not
 * listed.
 */
const ICONS: Record<string, LucideIcon> = {
  Activity,
  BookOpen,
  CalendarDays,
  CheckCircle2: CircleCheck,
  Inbox,
  TrendingUp,
  Users,
};

interface AutomationTemplatePickerProps {
  workspaceId: string;
  onClose(): void;
  onSaved?(job: CronJob): void;
}

/** Makes a job for one workspace: first the host's templates, then the editor in the same dialog. */
export function AutomationTemplatePicker({ workspaceId, onClose, onSaved }: AutomationTemplatePickerProps) {
  const { onInput, leave } = useTypedInput();
  // Null only until the request has ended, which is what shows the loading text. A failure becomes
  // an empty list, leaving just the custom choice.
  const [templates, setTemplates] = useState<CronTemplate[] | null>(null);
  const [preset, setPreset] = useState<AutomationPreset | null>(null);
  useEffect(() => {
    // The catch has to come before the then: it turns a rejection into undefined, and the then
    // still runs and ends the loading state.
    void cronClient
      .listTemplates()
      .catch(logFailure)
      .then((reply) => setTemplates(reply?.data?.items ?? []));
  }, []);

  // Both dismissing the dialog and going back to the grid would discard the editor's input, so
  // both go through leave. The input is noticed by one onInput on the element around the editor,
  // since input events bubble up from its fields.
  const close = () => leave(onClose);
  const backToGrid = () => leave(() => setPreset(null));
  // Escape goes back one step: from the editor to the grid, and from the grid out of the dialog.
  // Dismissing closes the dialog from either step.
  return (
    <Dialog title={<AutomationTitle />} width={760} onDismiss={close} onEscape={preset ? backToGrid : close}>
      {preset ? (
        <div onInput={onInput}>
          <AutomationEditor
            open
            embedded
            mode="create"
            workspaceId={workspaceId}
            preset={preset}
            onBack={backToGrid}
            onClose={onClose}
            onSaved={onSaved}
          />
        </div>
      ) : (
        <TemplateGrid
          templates={templates?.slice(0, SHOWN_TEMPLATES) ?? []}
          loading={templates === null}
          onPickTemplate={(template) => void presetOf(template).then(setPreset)}
          onPickCustom={() => setPreset({ source: { type: 'custom' } })}
        />
      )}
    </Dialog>
  );
}

interface TemplateGridProps {
  templates: CronTemplate[];
  loading: boolean;
  onPickTemplate(template: CronTemplate): void;
  onPickCustom(): void;
}

function TemplateGrid({ templates, loading, onPickTemplate, onPickCustom }: TemplateGridProps) {
  const { t } = useTranslation();
  return (
    <TemplateChoices onPickCustom={onPickCustom}>
      {loading && <p className="text-ink-3 text-row">{t('halden.automations.loadingTemplates')}</p>}
      {templates.map((template) => (
        <TemplateCard
          key={template.id}
          icon={ICONS[template.icon] ?? Sparkles}
          name={template.name}
          description={template.description}
          schedule={cronToText(template.defaultCron)}
          onClick={() => onPickTemplate(template)}
        />
      ))}
    </TemplateChoices>
  );
}

/** When the host gives no preview, the prompt keeps its placeholders. */
async function presetOf(listed: CronTemplate): Promise<AutomationPreset> {
  // Takes each field's default as its value. A field with key "topic" and default "AI" gives {
  // topic: "AI" }. The same object goes into the preview request and into the preset's source.
  const fields = Object.fromEntries(listed.fields.map((field) => [field.key, field.default]));
  const preview = await cronClient.previewTemplate(listed.id, fields).catch(logFailure);
  const unfilled = { template: listed, prompt: listed.promptTemplate, outputPath: listed.defaultOutputPath };
  // Used both when the request was rejected and when the reply carries no data. The listed
  // template has the same three parts, so the code below need not tell the cases apart.
  const { template, prompt, outputPath } = preview?.data ?? unfilled;
  return {
    name: template.name,
    description: template.description,
    cron: template.defaultCron,
    prompt,
    outputPath,
    source: { type: 'template', templateId: listed.id, fields },
  };
}

/**
 * Returns undefined so that it can stand directly in a catch. The callers then read the result
 * with optional chaining, as they do for a reply without data.
 */
function logFailure(error: unknown): undefined {
  rendererLogger.warn('[Automations] Loading a template failed', error);
}
