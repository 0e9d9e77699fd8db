/*
 * Lets the user change name and picture in local state, and sends both together when OK or Enter
 * is pressed. On code 0 the login state is updated and the dialog closes; on failure it stays open
 * with the input intact. An upload in AvatarPicker changes the local picture, which reaches the
 * account with the next save. The close behavior is separate: its select stores each choice
 * itself, so Cancel does not take it back.
 */
import { Input } from 'antd';
import { Camera } from 'lucide-react';
import { useId, useState } from 'react';
import { cn } from '../../shell/base/class-names.ts';
import { isComposing } from '../../shell/base/composition.ts';
import { i18n, useTranslation } from '../../shell/base/translation.ts';
import { accountClient } from '../../shell/host/account-client.ts';
import { Button } from '../../shell/kit/button.tsx';
import { Dialog, DialogActions } from '../../shell/kit/dialog.tsx';
import { Spinner } from '../../shell/kit/spinner.tsx';
import { toast } from '../../shell/kit/toast.ts';
import defaultAvatar from '../../shell/state/default-avatar.svg';
import { useLoginOpen } from '../../shell/state/user-provider.tsx';
import { Field } from '../frame/settings-card.tsx';
import { loggedAttempt } from '../model/logged-attempt.ts';
import { CloseBehaviorSelect } from './close-behavior-select.tsx';
import { UserAvatar } from './user-avatar.tsx';

/** Edits the user's name and picture. The dialog is open while it is mounted. */
export function ProfileModal({ handleCancel }: { handleCancel(): void }) {
  const { t } = useTranslation();
  const { userInfo, setUserInfo } = useLoginOpen();
  // Generated ids tie the labels and the error text to their fields and stay unique on the page.
  const [nameId, errorId, behaviorId] = [useId(), useId(), useId()];
  const [typedName, setTypedName] = useState(userInfo.username);
  // The default picture is a file of this page, whose address must not be stored in the account.
  const [avatar, setAvatar] = useState(userInfo.avatar === defaultAvatar ? '' : userInfo.avatar);
  const [saving, setSaving] = useState(false);
  // The field keeps what was typed, while the check and the request use the trimmed name: "  Ann "
  // is saved as "Ann", and spaces alone count as empty.
  const username = typedName.trim();

  async function save() {
    const { phone } = userInfo;
    // Enter calls save directly, past the busy button, so a second request must be stopped here.
    // After this line `phone` is known not to be null, and that value goes into setUserInfo.
    if (!username || saving || phone === null) return;
    setSaving(true);
    const reply = await loggedAttempt('[ProfileModal] save failed:', accountClient.editUserInfo({ username, avatar }));
    setSaving(false);
    if (reply?.code !== 0) return reportFailure(reply);
    const stored = reply.data;
    // The account's version of name and picture wins over what was sent. Since `??` replaces just
    // null and undefined, a stored empty avatar is kept, and UserAvatar then draws the default
    // picture.
    setUserInfo({ ...userInfo, phone, username: stored?.username ?? username, avatar: stored?.avatar ?? avatar });
    handleCancel();
  }

  return (
    <Dialog title={t('user.profileTitle')} width={398} onDismiss={handleCancel}>
      <AvatarPicker avatar={avatar} onUploaded={setAvatar} />
      <Field label={t('user.username')} htmlFor={nameId}>
        <Input
          data-autofocus
          id={nameId}
          aria-required
          aria-invalid={!username}
          aria-describedby={errorId}
          status={username ? undefined : 'error'}
          value={typedName}
          onChange={(event) => setTypedName(event.target.value)}
          onPressEnter={(event) => !isComposing(event) && void save()}
        />
        <p id={errorId} className="mt-1 text-bad text-cap empty:hidden">
          {!username && t('user.inputUsername')}
        </p>
      </Field>
      <Field label={t('settings.closeBehavior.label')} htmlFor={behaviorId}>
        <CloseBehaviorSelect id={behaviorId} className="w-full" />
      </Field>
      <DialogActions>
        <Button onClick={handleCancel}>{t('common.cancel')}</Button>
        <Button look="primary" busy={saving} onClick={() => void save()}>
          {t('common.ok')}
        </Button>
      </DialogActions>
    </Dialog>
  );
}

/**
 * The picture itself is the button. The caller holds the address, and this component hands it a
 * new one after a successful upload.
 */
function AvatarPicker({ avatar, onUploaded }: { avatar: string; onUploaded(avatar: string): void }) {
  const { t } = useTranslation();
  const [uploading, setUploading] = useState(false);

  async function upload() {
    // The button is not disabled during an upload, so further clicks have to end here.
    if (uploading) return;
    setUploading(true);
    const reply = await loggedAttempt('[ProfileModal] avatar upload failed:', accountClient.uploadAvatar());
    setUploading(false);
    // Code 0 without data leaves the picture as it was and shows no message.
    if (reply?.code !== 0) reportFailure(reply);
    else if (reply.data) onUploaded(reply.data.avatar_url);
  }

  return (
    <button
      type="button"
      title={t('user.changeAvatar')}
      aria-label={t('user.changeAvatar')}
      aria-busy={uploading}
      className="group relative mx-auto mt-4 block rounded-full"
      onClick={() => void upload()}
    >
      <UserAvatar picture={avatar} size={100} />
      <span
        className={cn(
          'absolute inset-0 grid place-items-center rounded-full bg-scrim text-white transition-opacity',
          !uploading && 'opacity-0 group-hover:opacity-100 group-focus-visible:opacity-100',
        )}
      >
        {uploading ? <Spinner size={24} className="text-current" /> : <Camera size={24} />}
      </span>
    </button>
  );
}

/** The bridge shows the cloud's message. A network failure has none. */
function reportFailure(reply: { msg?: string } | undefined): void {
  // `i18n.t` is used because a function outside a component cannot call the useTranslation hook.
  if (!reply?.msg) toast.error(i18n.t('common.requestFailed'));
}
