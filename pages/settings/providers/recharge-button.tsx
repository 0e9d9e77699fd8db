/*
 * Asks for a credits address that belongs to the signed-in user and hands it to the host to open.
 * The address is requested on each click and is not stored.
 */
import { useState } from 'react';
import { useTranslation } from '../../shell/base/translation.ts';
import { accountClient } from '../../shell/host/account-client.ts';
import { Button } from '../../shell/kit/button.tsx';
import { useLoginOpen } from '../../shell/state/user-provider.tsx';
import { loggedAttempt } from '../model/logged-attempt.ts';
import { rechargeUrl } from '../model/plexa-account-client.ts';

interface RechargeButtonProps {
  className?: string;
  label?: string;
  /** Called after the page has been opened. */
  onSuccess?(): void;
}

/** Opens the router's credits page in the system's browser. */
export function RechargeButton({ className = 'rounded-full px-3', label, onSuccess }: RechargeButtonProps) {
  const { t } = useTranslation();
  const { userInfo } = useLoginOpen();
  // Covers both waits, the one for the address and the one for the browser, so the button stays
  // busy until the whole sequence ends.
  const [busy, setBusy] = useState(false);

  async function recharge() {
    setBusy(true);
    const url = await rechargeUrl(userInfo.username);
    // Without an address nothing is opened and `onSuccess` is not called; the button just becomes
    // usable again.
    if (url) {
      await loggedAttempt('[RechargeButton] open failed:', accountClient.openBrowser({ url }));
      onSuccess?.();
    }
    setBusy(false);
  }

  return (
    <Button size="small" busy={busy} className={className} onClick={() => void recharge()}>
      {label ?? t('user.recharge')}
    </Button>
  );
}
