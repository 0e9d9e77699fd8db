/*
 * Turns the proxy information into a QR code, a list of addresses and a token row, each with what
 * a user needs to type or copy by hand. Without endpoints the code and the list are left out,
 * while the token row remains. All values come from the props; the only state is whether the token
 * is readable.
 */
import type { MobileProxyInfo } from '@velmor/shared/actions/halden';
import { Eye, EyeOff } from 'lucide-react';
import { QRCodeSVG } from 'qrcode.react';
import { type ReactNode, useState } from 'react';
import { CopyButton } from '../../conversation/parts/copy-button.tsx';
import { useTranslation } from '../../shell/base/translation.ts';
import { IconButton } from '../../shell/kit/icon-button.tsx';
import { buildPairingLink } from '../model/pairing-link.ts';

/** How a phone gets in: the code to scan, and the same by hand. */
export function ConnectionDetails({ proxyInfo }: { proxyInfo: MobileProxyInfo }) {
  const { t } = useTranslation();
  // The surrounding section unmounts this component when it closes, so the token is hidden again
  // at the next opening.
  const [revealed, setRevealed] = useState(false);
  const { endpoints, mobileToken } = proxyInfo;
  // The code carries one address, that of the first endpoint; the others can only be entered by
  // hand. An empty list gives undefined here, and no code is drawn.
  const [first] = endpoints;
  return (
    <div className="mt-3 space-y-4">
      {first && (
        <figure className="grid justify-items-center gap-2">
          {/* White in both themes, since many scanners need dark on light. The tile is also the code's quiet zone. */}
          <div className="rounded-8 bg-white p-4">
            <QRCodeSVG
              value={buildPairingLink(proxyInfo, first)}
              size={148}
              level="M"
              marginSize={0}
              title={t('halden.phoneConsole.pairingCode')}
            />
          </div>
          <figcaption className="text-cap text-ink-3">{t('halden.phoneConsole.pairingCode')}</figcaption>
        </figure>
      )}
      {endpoints.length > 0 && (
        <section>
          <h3 className="mb-1.5 text-ink-2">{t('halden.phoneConsole.lanAddresses')}</h3>
          <div className="space-y-1.5">
            {endpoints.map(({ ip, port }) => (
              <ValueRow key={ip} shown={`${ip}:${port}`} value={`${ip}:${port}`} />
            ))}
          </div>
        </section>
      )}
      <section>
        <h3 className="mb-1.5 text-ink-2">{t('halden.phoneConsole.token')}</h3>
        <ValueRow shown={revealed ? mobileToken : '•'.repeat(24)} value={mobileToken}>
          <IconButton
            size={24}
            title={t(revealed ? 'halden.phoneConsole.hideToken' : 'halden.phoneConsole.showToken')}
            onClick={() => setRevealed(!revealed)}
          >
            {revealed ? <EyeOff size={14} /> : <Eye size={14} />}
          </IconButton>
        </ValueRow>
        <p className="mt-1 text-cap text-ink-3">{t('halden.phoneConsole.tokenHint')}</p>
      </section>
    </div>
  );
}

/**
 * The shown text and the copied value are separate, so the token can be copied while it is masked.
 * The mask has 24 dots whatever the token's length. Children, such as the eye button, sit between
 * the text and the copy button.
 */
function ValueRow({ shown, value, children }: { shown: string; value: string; children?: ReactNode }) {
  const { t } = useTranslation();
  return (
    <div className="flex min-h-8 items-center gap-1 rounded-6 bg-code py-1 pr-1.5 pl-3">
      <code className="wrap-anywhere min-w-0 flex-1 select-text text-cap">{shown}</code>
      {children}
      <CopyButton shownMs={2000} text={value} title={t('common.copy')} />
    </div>
  );
}
