/*
 * Draws the window buttons on Windows and nothing elsewhere. A click only sends a message to the
 * host; the middle button's label and icon change when the host's event reports the new state, not
 * at the click.
 */
import { Copy, type LucideIcon, Minus, Square, X } from 'lucide-react';
import { useEffect, useState } from 'react';
import { cn } from '../../shell/base/class-names.ts';
import { isWindowsPlatform } from '../../shell/base/platform.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { useHubEvent } from '../../shell/host/hub-event.ts';
import { sendToHost } from '../../shell/host/page-bridge.ts';
import { IconButton } from '../../shell/kit/icon-button.tsx';

interface WindowControlsProps {
  className?: string;
  buttonClassName?: string;
  iconClassName?: string;
}

/** Minimise, maximise and close. macOS and Linux draw their own. */
export function WindowControls(props: WindowControlsProps) {
  // The check sits outside WindowButtons, so that on other platforms no event is listened to and
  // no query is sent.
  return isWindowsPlatform ? <WindowButtons {...props} /> : null;
}

function WindowButtons({ className, buttonClassName, iconClassName = 'size-3' }: WindowControlsProps) {
  const { t } = useTranslation();
  const [maximized, setMaximized] = useState(false);

  useHubEvent('window:maximizedChanged', (changed) => setMaximized(changed.maximized));
  // The state starts as false, which does not fit a window that is already maximised, so the host
  // is asked once on mount.
  useEffect(() => sendToHost('window:queryMaximized'), []);

  // A plain function and not a component: a component type made anew in each render would remount
  // the buttons and lose their focus.
  const button = (title: string, Icon: LucideIcon, onClick: () => void, look?: string) => (
    <IconButton
      title={title}
      className={cn('size-9 rounded-none -outline-offset-2', look, buttonClassName)}
      onClick={onClick}
    >
      <Icon className={iconClassName} />
    </IconButton>
  );
  return (
    <div className={cn('no-drag flex h-9', className)}>
      {button(t('window.minimize'), Minus, () => sendToHost('window:minimize'))}
      {button(t(maximized ? 'window.restore' : 'window.maximize'), maximized ? Copy : Square, () =>
        sendToHost('window:toggleMaximize'),
      )}
      {button(
        t('window.close'),
        X,
        () => sendToHost('window:close'),
        'enabled:hover:bg-window-close enabled:hover:text-white',
      )}
    </div>
  );
}
