/*
 * Renders the fields for editing a scheduled job as a controlled form: the values come from
 * `form`, and each edit goes up through `onChange` as a partial change, so no copy is kept here.
 * With `isProposal` the form is short and leaves out the workspace, the description and the date
 * range. `form.rawCron` decides whether the time is edited as cron text or in the schedule editor.
 * Edits of the schedule or the range pass through `changeTimes`, while typed text that cannot be
 * read is recorded in flags beside the last readable value.
 */
import { DatePicker, Input, Select, Switch } from 'antd';
import dayjs from 'dayjs';
import { Folder } from 'lucide-react';
import { type FocusEvent, type FormEvent, useId } from 'react';
import { useTranslation } from '../../shell/base/translation.ts';
import { Field } from '../../shell/kit/field.tsx';
import { useHalden } from '../../shell/state/halden-context.ts';
import { distinctWorkspaceName } from '../../work-area/model/workspace-labels.ts';
import { changeTimes, type JobForm, NO_RANGE } from '../model/cron/job-form.ts';
import { DATE_FORMATS, ScheduleEditor, typedText } from './schedule-editor.tsx';

/**
 * Limits only what is typed or pasted into the field; a longer name that arrives in `form` is
 * shown as it is.
 */
const MAX_NAME_LENGTH = 60;
const HINT = 'text-cap text-ink-3';

/**
 * `onChange` gets only the keys that changed. A handler may call it twice in a row, as `onTyped`
 * does, so the owner must merge each change into the result of the one before, or the first is
 * lost.
 */
interface FieldsProps {
  form: JobForm;
  onChange(change: Partial<JobForm>): void;
}

export function JobFields(props: FieldsProps & { isProposal: boolean; hasSwitch: boolean }) {
  const { form, isProposal, hasSwitch, onChange } = props;
  const { t } = useTranslation();
  // A `Field` hands an id to its child, but the switch stands outside one, so it needs its own id
  // to tie the label to it.
  const switchId = useId();
  return (
    <div className="mt-3 grid grid-cols-1 gap-4">
      <Field label={t('halden.automations.jobName')}>
        {(id) => (
          <Input
            id={id}
            autoFocus
            data-autofocus
            maxLength={MAX_NAME_LENGTH}
            placeholder={t('halden.automations.jobNamePlaceholder')}
            value={form.name}
            onChange={({ target }) => onChange({ name: target.value })}
          />
        )}
      </Field>
      {!isProposal && <PlaceFields form={form} onChange={onChange} />}
      <Field label={t(isProposal ? 'halden.automations.proposal.contentLabel' : 'halden.automations.prompt')}>
        {(id) => (
          <Input.TextArea
            id={id}
            rows={5}
            placeholder={t('halden.automations.promptPlaceholder')}
            value={form.prompt}
            onChange={({ target }) => onChange({ prompt: target.value })}
          />
        )}
      </Field>
      <Field label={t(isProposal ? 'halden.automations.proposal.timeLabel' : 'halden.automations.frequency')}>
        {(id) =>
          form.rawCron ? (
            <RawExpression id={id} form={form} onChange={onChange} />
          ) : (
            <ScheduleEditor
              value={form.schedule}
              onChange={(schedule) =>
                // The short form does not show the range, so it must not limit a schedule that the user has changed.
                onChange(changeTimes(form, { schedule, ...(isProposal && { range: NO_RANGE }) }))
              }
              unreadable={form.unreadableTime}
              onTyped={(readable) => onChange({ unreadableTime: !readable })}
            />
          )
        }
      </Field>
      {!isProposal && <RangeField form={form} onChange={onChange} />}
      {hasSwitch && (
        <div className="flex items-center gap-2">
          <Switch id={switchId} size="small" checked={form.enabled} onChange={(enabled) => onChange({ enabled })} />
          <label htmlFor={switchId}>{t('common.enable')}</label>
        </div>
      )}
    </div>
  );
}

/**
 * An empty `workspaceId` reaches the select as undefined, because antd would take an empty string
 * for a chosen value and hide the placeholder.
 */
function PlaceFields({ form, onChange }: FieldsProps) {
  const { t } = useTranslation();
  const workspaces = useHalden((halden) => halden.workspaces);
  // Each label needs the whole list, since a name is only ambiguous next to the others: two
  // workspaces of the same name also show their folders, a unique one just its name. `title` shows
  // the full path under the pointer.
  const options = workspaces.map((workspace) => ({
    value: workspace.id,
    title: workspace.path,
    label: (
      <span className="flex items-center gap-2">
        <Folder size={14} className="shrink-0 text-ink-3" />
        <span className="truncate">{distinctWorkspaceName(workspace, workspaces, t)}</span>
      </span>
    ),
  }));
  return (
    <>
      <Field label={`${t('halden.automations.taskArea')} *`}>
        {(id) => (
          <Select
            id={id}
            className="w-full"
            placeholder={t('halden.automations.selectWorkspace')}
            options={options}
            value={form.workspaceId || undefined}
            onChange={(workspaceId) => onChange({ workspaceId })}
          />
        )}
      </Field>
      <Field label={t('halden.automations.description')}>
        {(id) => (
          <Input
            id={id}
            placeholder={t('halden.automations.descPlaceholder')}
            value={form.description}
            onChange={({ target }) => onChange({ description: target.value })}
          />
        )}
      </Field>
    </>
  );
}

/**
 * Shown as long as `rawCron` is not empty. The button empties it, and deleting the text by hand
 * has the same effect: `JobFields` then renders the schedule editor with `form.schedule`, into
 * which nothing of the raw text is carried over.
 */
function RawExpression({ id, form, onChange }: FieldsProps & { id: string }) {
  const { t } = useTranslation();
  return (
    <>
      <p className={HINT}>{t('halden.automations.rawCronHint')}</p>
      <Input
        id={id}
        className="my-1.5 font-mono [font-variant-ligatures:none]"
        spellCheck={false}
        value={form.rawCron}
        onChange={({ target }) => onChange({ rawCron: target.value })}
      />
      <button
        type="button"
        className="rounded-4 text-accent-ink text-row hover:underline"
        onClick={() => onChange({ rawCron: '' })}
      >
        {t('halden.automations.useVisual')}
      </button>
    </>
  );
}

/**
 * `range` and `unreadableDates` are parallel pairs, with the start at 0 and the end at 1. The
 * picker reads only the long format, so a short date such as "2027-1-3" counts as readable in
 * `onTyped` but enters the range only on blur, in `takeShortDate`.
 */
function RangeField({ form, onChange }: FieldsProps) {
  const { t } = useTranslation();
  const { range, unreadableDates } = form;

  /** The picker reports neither a text that is no date nor an emptied field. */
  function onTyped({ target, currentTarget }: FormEvent) {
    // Input events bubble up from both text fields to the surrounding `div`: `target` is the field
    // typed in, `currentTarget` the `div`.
    if (!(target instanceof HTMLInputElement)) return;
    const { value } = target;
    const field = [...currentTarget.querySelectorAll('input')].indexOf(target);
    // Strict parsing wants the text to match a format exactly: "2027-1-3" passes, while "2027-1-"
    // and "2027-02-30" are flagged. An empty field means an open end, so it is not flagged.
    const unreadable = value !== '' && !dayjs(value, DATE_FORMATS, true).isValid();
    onChange({ unreadableDates: replaced(unreadableDates, field, unreadable) });
    // Only the emptied side is cleared: a range from 2027-01-03 to 2027-01-31 becomes `[null,
    // 2027-01-31]` when the start is emptied.
    if (value === '') onChange(changeTimes(form, { range: replaced(range, field, null) }));
  }

  function takeShortDate({ target }: FocusEvent<HTMLElement>, field: number) {
    const date = target instanceof HTMLInputElement ? dayjs(target.value, DATE_FORMATS, true) : null;
    // Comparing by day keeps a blur without an edit from sending a change. An empty side is null,
    // which is never the same day, so a date typed there is taken.
    if (date?.isValid() && !date.isSame(range[field], 'day'))
      onChange(changeTimes(form, { range: replaced(range, field, date) }));
  }

  /** A field keeps its text until it gets another date. */
  function onPick(picked: JobForm['range']) {
    // Two empty sides also count as the same, since both give undefined. If the start holds
    // unreadable text and no date, picking an end therefore leaves the start flagged and clears
    // only the flag of the end.
    const isSame = (field: number) => picked[field]?.valueOf() === range[field]?.valueOf();
    const unreadable: JobForm['unreadableDates'] = [unreadableDates[0] && isSame(0), unreadableDates[1] && isSame(1)];
    onChange({ ...changeTimes(form, { range: picked }), unreadableDates: unreadable });
  }

  // The id from `Field` goes to the start input, so the label points there, and the blur handler
  // takes an input with any other id for the end. `allowEmpty` lets either side stay open.
  return (
    <Field label={t('halden.automations.validDateRange')}>
      {(id) => (
        <div onInput={onTyped}>
          <DatePicker.RangePicker
            {...typedText(unreadableDates.includes(true))}
            id={{ start: id }}
            className="w-full"
            allowEmpty={[true, true]}
            // With the short format, the picker would take "2027-1-3" before "2027-1-31" is complete.
            format={DATE_FORMATS[0]}
            onBlur={(event) => takeShortDate(event, event.target.id === id ? 0 : 1)}
            placeholder={[
              t('halden.automations.dateRangeStartPlaceholder'),
              t('halden.automations.dateRangeEndPlaceholder'),
            ]}
            value={range}
            // The picker itself reports only a finished range, and would show a single date that is never saved.
            onCalendarChange={onPick}
            onClear={() => onChange({ ...changeTimes(form, { range: NO_RANGE }), unreadableDates: [false, false] })}
          />
          <p className={`mt-1.5 ${HINT}`}>{t('halden.automations.leaveEmptyHint')}</p>
        </div>
      )}
    </Field>
  );
}

/**
 * Builds a new pair, because the one passed in belongs to the form state and must not change in
 * place.
 */
function replaced<Item>([first, last]: [Item, Item], field: number, item: Item): [Item, Item] {
  return field === 0 ? [item, last] : [first, item];
}
