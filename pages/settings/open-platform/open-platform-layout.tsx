/*
 * Frames the routed pages with a side navigation and a bar that holds the back button. The router
 * renders the matched child page in the Outlet, which takes the height left below the bar. NavLink
 * sets aria-current="page" on the link of the open page, and the selected background depends on
 * that attribute.
 */
import { ArrowLeft, KeyRound } from 'lucide-react';
import { NavLink, Outlet, useNavigate } from 'react-router';
import { useTranslation } from '../../shell/base/translation.ts';
import { Button } from '../../shell/kit/button.tsx';

/** The whole window of the pages under "/open". */
export function OpenPlatformLayout() {
  const { t } = useTranslation();
  // The back button goes to "/" and not one step back in the history, so it leaves these pages
  // however the user came to them.
  const navigate = useNavigate();
  return (
    <div className="flex h-full">
      <nav className="w-50 shrink-0 border-line border-r bg-frame px-2 max-md:hidden">
        <h2 className="mb-2 flex h-14 items-center border-line border-b px-2.5 font-semibold">
          {t('openPlatform.title')}
        </h2>
        <NavLink
          to="/open/api_keys"
          className="flex h-8 items-center gap-2 rounded-6 px-2.5 text-ink-1 text-row hover:bg-hover aria-[current=page]:bg-selected"
        >
          <KeyRound className="text-ink-2" />
          API keys
        </NavLink>
      </nav>
      <div className="flex min-w-0 flex-1 flex-col">
        <div className="flex h-14 shrink-0 items-center border-line border-b px-3">
          {/* Positioned, so that it is above the window's drag region. */}
          <Button look="text" icon={<ArrowLeft />} className="no-drag relative" onClick={() => void navigate('/')}>
            {t('common.back')}
          </Button>
        </div>
        <div className="min-h-0 flex-1">
          <Outlet />
        </div>
      </div>
    </div>
  );
}
