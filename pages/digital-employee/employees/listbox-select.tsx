import { App, Select } from 'antd';
import type { CSSProperties } from 'react';
import { useTranslation } from '../../shell/base/translation.ts';

/** With this key, repeated clicks show one toast. */
const TOAST_KEY = 'employee-configuration-pending';
const SWALLOWED_KEYS = ['Enter', ' ', 'ArrowDown', 'ArrowUp', 'Home', 'End'];

interface ListboxSelectProps {
  label: string;
  value: string;
  options: { value: string; label: string }[];
  disabled?: boolean;
  style?: CSSProperties;
}

/** Shows a choice that cannot be changed yet. A click explains that. */
export function ListboxSelect({ label, value, options, disabled, style }: ListboxSelectProps) {
  const { t } = useTranslation();
  const { message } = App.useApp();
  const explain = () =>
    void message.open({ key: TOAST_KEY, type: 'info', content: t('halden.employeePlatform.comingSoon') });

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the control inside has the focus and the role.
    // biome-ignore lint/a11y/useKeyWithClickEvents: the keys are handled in the capture phase.
    <div
      onClick={() => !disabled && explain()}
      onKeyDownCapture={(event) => {
        if (!SWALLOWED_KEYS.includes(event.key)) return;
        event.preventDefault();
        event.stopPropagation();
        if (!disabled) explain();
      }}
    >
      <Select
        aria-label={label}
        open={false}
        className="w-full"
        style={style}
        disabled={disabled}
        options={options}
        value={value}
      />
    </div>
  );
}
