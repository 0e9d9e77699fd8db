/*
 * Shows the signed-in user's picture, name and phone number beside two buttons that leave editing
 * and logging out to the caller. It keeps no state of its own and reads userInfo at each render.
 */
import { useTranslation } from '../../shell/base/translation.ts';
import { Button } from '../../shell/kit/button.tsx';
import { useLoginOpen } from '../../shell/state/user-provider.tsx';
import { SettingsCard } from '../frame/settings-card.tsx';
import { maskPhone } from '../model/display-texts.ts';
import { UserAvatar } from './user-avatar.tsx';

export function ProfileCard({ onEdit, onLogOut }: { onEdit(): void; onLogOut(): void }) {
  const { t } = useTranslation();
  // With a null or empty `phone` the line below the name is left out. Otherwise the number passes
  // through maskPhone before it is shown.
  const { avatar, username, phone } = useLoginOpen().userInfo;
  return (
    <SettingsCard>
      <div className="flex flex-wrap items-center gap-3 p-4">
        <UserAvatar picture={avatar} size={48} />
        <div className="min-w-24 flex-1">
          <div className="truncate font-semibold">{username}</div>
          {phone && <div className="text-ink-3 text-row tabular-nums">{maskPhone(phone)}</div>}
        </div>
        <div className="flex gap-2">
          <Button size="small" onClick={onEdit}>
            {t('common.edit')}
          </Button>
          <Button size="small" onClick={onLogOut}>
            {t('user.logout')}
          </Button>
        </div>
      </div>
    </SettingsCard>
  );
}
