/*
 * Offers the close behaviors in a select whose real value belongs to the host. The host is asked
 * on mount, and a choice enters the state after the host has answered with code 0, so a refused
 * choice never shows as stored.
 */
import type { CloseBehavior } from '@velmor/shared/actions/window';
import { Select, type SelectProps } from 'antd';
import { useEffect, useState } from 'react';
import { useTranslation } from '../../shell/base/translation.ts';
import { callHost, SILENT } from '../../shell/host/page-bridge.ts';
import { loggedAttempt } from '../model/logged-attempt.ts';

const BEHAVIORS: CloseBehavior[] = ['auto', 'tray', 'quit'];

/** What closing the main window does. It reads the host's setting when it appears, and stores each choice at once. */
export function CloseBehaviorSelect(props: Pick<SelectProps, 'id' | 'size' | 'className'>) {
  const { t } = useTranslation();
  // Undefined until the host has answered. The select shows 'auto' meanwhile.
  const [behavior, setBehavior] = useState<CloseBehavior>();

  useEffect(() => {
    // A choice stored before this reply arrives wins: with 'tray' already in the state, a late
    // 'auto' is dropped by `chosen ??`.
    void loggedAttempt(
      '[Settings] reading the close behavior failed:',
      callHost('app:getCloseBehavior', {}, SILENT),
    ).then((reply) => setBehavior((chosen) => chosen ?? reply?.data?.behavior));
  }, []);

  async function choose(chosen: CloseBehavior) {
    const request = callHost('app:setCloseBehavior', { behavior: chosen });
    if ((await loggedAttempt('[Settings] storing the close behavior failed:', request))?.code === 0)
      setBehavior(chosen);
  }

  return (
    <Select
      {...props}
      aria-label={t('settings.closeBehavior.label')}
      options={BEHAVIORS.map((value) => ({ value, label: t(`settings.closeBehavior.${value}`) }))}
      value={behavior ?? 'auto'}
      onChange={(chosen) => void choose(chosen)}
    />
  );
}
