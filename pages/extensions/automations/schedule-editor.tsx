/*
 * Edits a schedule in one of four modes, each with its own fields. `value` holds the last readable
 * schedule, and each edit hands up a complete new one. Typed time text takes a second path: a
 * listener around the picker checks it against the accepted formats and reports through `onTyped`
 * only whether it can be read, while the picker delivers the value itself. The owner passes that
 * result back as `unreadable`, which makes the picker keep and mark the text.
 */
import { DatePicker, InputNumber, Segmented, Select, TimePicker } from 'antd';
import dayjs, { type Dayjs } from 'dayjs';
import type { ReactNode } from 'react';
import { cn } from '../../shell/base/class-names.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import {
  defaultSchedule,
  type IntervalUnit,
  LAST_DAY_OF_MONTH,
  MAX_INTERVAL,
  readClock,
  type VisualSchedule,
} from '../model/cron/visual-schedule.ts';

type Mode = VisualSchedule['mode'];

/**
 * `Of` narrows `value` to the schedule of one mode, so a field component sees just the keys of its
 * mode, while `onChange` still takes a schedule of any mode.
 */
interface ScheduleProps<Of extends Mode = Mode> {
  value: Extract<VisualSchedule, { mode: Of }>;
  onChange(schedule: VisualSchedule): void;
  /** The time field holds a typed text that is no time. */
  unreadable: boolean;
  /** Called for every text in that field, and when it gets its time in another way. */
  onTyped(readable: boolean): void;
}

const MODES: Mode[] = ['daily', 'monthly', 'interval', 'once'];
const UNITS: IntervalUnit[] = ['minute', 'hour'];
/**
 * The order matters: a weekday's number is its index plus 1, so Monday is 1 and Sunday is 7.
 */
const WEEKDAYS = ['mon', 'tue', 'wed', 'thu', 'fri', 'sat', 'sun'] as const;
/**
 * The options have no label, so the select shows the number itself.
 */
const DAYS_OF_MONTH = Array.from({ length: LAST_DAY_OF_MONTH }, (_, index) => ({ value: index + 1 }));

/** What may be typed. The first format is the one shown. */
export const DATE_FORMATS = ['YYYY-MM-DD', 'YYYY-M-D'];
/** The colon of a Chinese keyboard is wider. */
const TIME_FORMATS = ['HH:mm', 'H:mm', 'HH：mm', 'H：mm'];
/**
 * Two day formats with four clock formats each give eight combinations. 'YYYY-MM-DD HH:mm' comes
 * first and is therefore the one shown.
 */
const DATE_TIME_FORMATS = DATE_FORMATS.flatMap((day) => TIME_FORMATS.map((time) => `${day} ${time}`));

/**
 * These are functions because the start for `once` depends on the current time: at 15:20 on 4
 * March it is 10:00 local time on 5 March, kept as a UTC string.
 */
const STARTING_SCHEDULES: Record<Mode, () => VisualSchedule> = {
  daily: () => defaultSchedule,
  monthly: () => ({ mode: 'monthly', time: '08:30', day: 1 }),
  interval: () => ({ mode: 'interval', unit: 'minute', value: 30 }),
  once: () => ({ mode: 'once', datetime: dayjs().add(1, 'day').hour(10).startOf('hour').toISOString() }),
};

/**
 * `value` is taken out of the props so that the checks of its `mode` below can narrow it to the
 * type that each field component expects.
 */
export function ScheduleEditor({ value, ...props }: ScheduleProps) {
  const { t } = useTranslation();
  const { onChange } = props;
  return (
    <div>
      <Segmented
        tabIndex={-1}
        value={value.mode}
        options={MODES.map((mode) => ({ value: mode, label: t(`halden.automations.${mode}`) }))}
        onChange={(mode) => {
          // The new mode starts from its defaults. Nothing of the old mode is remembered, so
          // switching there and back also ends at the defaults.
          onChange(STARTING_SCHEDULES[mode]());
          // The old time field disappears together with its text, so its mark must go too. The
          // interval mode has no time field that could clear it later.
          props.onTyped(true);
        }}
      />
      <div className="mt-2 flex flex-wrap items-center gap-2 text-ink-2 text-row">
        {value.mode === 'daily' && <DailyFields value={value} {...props} />}
        {value.mode === 'monthly' && <MonthlyFields value={value} {...props} />}
        {value.mode === 'interval' && <IntervalFields value={value} onChange={onChange} />}
        {value.mode === 'once' && <OnceField value={value} {...props} />}
      </div>
    </div>
  );
}

function DailyFields(props: ScheduleProps<'daily'>) {
  const { value, onChange } = props;
  const { t } = useTranslation();
  const { weekdays } = value;
  // Returns a new list: from `[1, 3]`, toggling 2 gives `[1, 2, 3]` and toggling 3 gives `[1]`.
  // `sort()` compares as text, which is the right order for the single digits 1 to 7. Removing the
  // last day gives an empty list.
  const toggled = (day: number) =>
    weekdays.includes(day) ? weekdays.filter((other) => other !== day) : [...weekdays, day].sort();
  return (
    <>
      <TimeField {...props} />
      <div className="flex flex-wrap gap-1">
        {WEEKDAYS.map((name, index) => (
          <button
            key={name}
            type="button"
            aria-pressed={weekdays.includes(index + 1)}
            onClick={() => onChange({ ...value, weekdays: toggled(index + 1) })}
            className={cn(
              'h-8 min-w-12 rounded-6 border border-line-2 px-2 transition-colors hover:bg-hover',
              'aria-pressed:border-accent-line aria-pressed:bg-accent-soft aria-pressed:font-semibold aria-pressed:text-accent-ink',
            )}
          >
            {t(`sessionHeader.${name}`)}
          </button>
        ))}
      </div>
    </>
  );
}

function MonthlyFields(props: ScheduleProps<'monthly'>) {
  const { value, onChange } = props;
  const { t } = useTranslation();
  const label = t('halden.automations.monthlyDayLabel', { day: value.day });
  return (
    <>
      <TimeField {...props} />
      <span className="ml-2 min-w-18 tabular-nums">{label}</span>
      <Select
        aria-label={label}
        className="w-20"
        value={value.day}
        options={DAYS_OF_MONTH}
        onChange={(day) => onChange({ ...value, day })}
      />
    </>
  );
}

/**
 * An emptied number field reports null, which becomes 1, as does 0. A number above the maximum is
 * kept and marked while typing, but a change of unit cuts it down to the maximum of the new unit.
 */
function IntervalFields({ value, onChange }: Pick<ScheduleProps<'interval'>, 'value' | 'onChange'>) {
  const { t } = useTranslation();
  return (
    <>
      {t('halden.automations.every')}
      <InputNumber
        aria-label={t('halden.automations.every')}
        min={1}
        precision={0}
        // With `max`, the field would replace a larger number by it just before the save.
        status={value.value > MAX_INTERVAL[value.unit] ? 'error' : undefined}
        value={value.value}
        onChange={(number) => onChange({ ...value, value: number || 1 })}
      />
      <Select
        aria-label={t('halden.automations.interval')}
        className="w-26"
        value={value.unit}
        options={UNITS.map((unit) => ({ value: unit, label: t(`halden.automations.${unit}`) }))}
        onChange={(unit) => onChange({ ...value, unit, value: Math.min(value.value, MAX_INTERVAL[unit]) })}
      />
    </>
  );
}

function OnceField({ value, onChange, ...typing }: ScheduleProps<'once'>) {
  const { t } = useTranslation();
  // Compares whole days, so an earlier time today is neither disabled nor marked, while yesterday
  // is both.
  const isOver = (day: Dayjs) => day.isBefore(dayjs(), 'day');
  // `aria-invalid` must come after the spread of `field`: it adds the case of a past day to the
  // mark for unreadable text, and would be overwritten if it came first.
  return (
    <TypedTime formats={DATE_TIME_FORMATS} {...typing}>
      {(field) => (
        <DatePicker
          {...field}
          aria-invalid={field['aria-invalid'] || isOver(dayjs(value.datetime))}
          aria-label={t('halden.automations.proposal.timeLabel')}
          showTime={{ format: 'HH:mm' }}
          allowClear={false}
          needConfirm={false}
          disabledDate={isOver}
          value={dayjs(value.datetime)}
          onCalendarChange={onPick((picked) => {
            // Cuts off seconds and milliseconds, so 10:15:42 is stored as 10:15:00.
            onChange({ mode: 'once', datetime: picked.startOf('minute').toISOString() });
            // A choice from the popup raises no input event, so the listener in `TypedTime` misses
            // it, and the mark of an earlier unreadable text would stay.
            typing.onTyped(true);
          })}
        />
      )}
    </TypedTime>
  );
}

/**
 * The picker works with full dates, so the clock time is put on today's date, and only 'HH:mm'
 * goes back. Spreading `value` keeps the weekdays or the day of the month, so both modes can share
 * this field.
 */
function TimeField({ value, onChange, ...typing }: ScheduleProps<'daily' | 'monthly'>) {
  const { t } = useTranslation();
  const { hour, minute } = readClock(value.time);
  return (
    <TypedTime formats={TIME_FORMATS} {...typing}>
      {(field) => (
        <TimePicker
          {...field}
          aria-label={t('halden.automations.proposal.timeLabel')}
          className="w-26"
          allowClear={false}
          needConfirm={false}
          value={dayjs().hour(hour).minute(minute)}
          onCalendarChange={onPick((picked) => {
            onChange({ ...value, time: picked.format('HH:mm') });
            typing.onTyped(true);
          })}
        />
      )}
    </TypedTime>
  );
}

interface TypedTimeProps extends Pick<ScheduleProps, 'unreadable' | 'onTyped'> {
  formats: string[];
  children(field: { format: string[] } & ReturnType<typeof typedText>): ReactNode;
}

/** For a picker. It does not report a text that it cannot read, so the field keeps the text and shows that it is wrong. */
export function typedText(unreadable: boolean) {
  return {
    status: unreadable ? ('error' as const) : undefined,
    preserveInvalidOnBlur: unreadable,
    // The preview of the value under the pointer would replace the text.
    previewValue: unreadable ? (false as const) : ('hover' as const),
    // The picker's own mark stays when a value is then picked from the list.
    'aria-invalid': unreadable,
  };
}

/**
 * Listens on a wrapper because the picker's own text input lets its input events bubble. Parsing
 * is strict: "8:05" is a time, "8:5" is not, as each format wants two digits for the minutes.
 */
function TypedTime({ formats, unreadable, onTyped, children }: TypedTimeProps) {
  return (
    <div
      onInput={({ target }) =>
        target instanceof HTMLInputElement && onTyped(dayjs(target.value, formats, true).isValid())
      }
    >
      {children({ format: formats, ...typedText(unreadable) })}
    </div>
  );
}

/** For `onCalendarChange`. A picker's `onChange` comes only after its popup has closed, which may be after the save. */
function onPick(take: (picked: Dayjs) => void) {
  return (picked: unknown) => {
    // Drops whatever is not a single date, such as null or a list, so `take` can rely on getting
    // one.
    if (dayjs.isDayjs(picked)) take(picked);
  };
}
