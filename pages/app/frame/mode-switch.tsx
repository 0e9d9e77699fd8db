import { Segmented } from 'antd';
import { useLayoutEffect, useRef, useState } from 'react';
import { cn } from '../../shell/base/class-names.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { leaveTypedForms } from '../../shell/kit/typed-input.ts';
import { type AppMode, useLayout } from '../../shell/state/layout-state.tsx';

const MODES = [
  { value: 'work', full: 'nav.workMode', short: 'nav.workModeShort' },
  { value: 'chat', full: 'nav.chat', short: 'nav.chatModeShort' },
] as const;

/** Work mode or chat mode. When one full label does not fit, both options show their short ones. */
export function ModeSwitch() {
  const { t } = useTranslation();
  const { appMode, setAppMode } = useLayout();
  const root = useRef<HTMLDivElement>(null);
  const [shortLabels, setShortLabels] = useState(false);

  useLayoutEffect(() => {
    if (!root.current) return;
    const labels = [...root.current.querySelectorAll<HTMLElement>('[data-full-label]')];
    const measure = () => setShortLabels(labels.some(overflows));
    // A change of the language changes the size of the labels.
    const observer = new ResizeObserver(measure);
    for (const element of [root.current, ...labels]) observer.observe(element);
    measure();
    return () => observer.disconnect();
  }, []);

  return (
    <Segmented<AppMode>
      ref={root}
      block
      // The chosen option is the stop of the Tab key, not the group as well.
      tabIndex={-1}
      aria-label={t('frame.appMode')}
      value={appMode}
      // Leaving the work mode closes its full pages.
      onChange={(mode) => leaveTypedForms(() => setAppMode(mode))}
      options={MODES.map(({ value, full, short }) => ({
        value,
        title: t(full),
        label: <ModeLabel full={t(full)} short={shortLabels ? t(short) : undefined} />,
      }))}
    />
  );
}

/** The full label stays in place behind the short one, so that it can still be measured. */
function ModeLabel({ full, short }: { full: string; short: string | undefined }) {
  return (
    <span className="relative flex justify-center">
      <span data-full-label className={cn('shrink-0', short && 'invisible')}>
        {full}
      </span>
      {short && <span className="absolute inset-0">{short}</span>}
    </span>
  );
}

function overflows(label: HTMLElement): boolean {
  const room = label.parentElement?.clientWidth ?? 0;
  return room > 0 && label.offsetWidth > room;
}
