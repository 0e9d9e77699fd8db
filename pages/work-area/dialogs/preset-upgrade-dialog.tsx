/*
 * Presents a pending preset upgrade with its versions and affected files, and follows it to its
 * result. The owner holds all state: `request` decides whether the dialog is there, and `status`
 * which banner and which buttons it has. Without a status the user chooses between skipping,
 * postponing and upgrading, and the choice goes back together with the request's id. After that
 * the same dialog stays in place, first with the progress and then with success or a way to retry.
 */
import type { PresetUpgradeChoice, PresetUpgradeRequest, PresetUpgradeResult } from '@velmor/shared/actions/halden';
import { CircleCheck, CircleX, TriangleAlert } from 'lucide-react';
import type { ReactNode } from 'react';
import { cn } from '../../shell/base/class-names.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { Button } from '../../shell/kit/button.tsx';
import { Dialog, DialogActions } from '../../shell/kit/dialog.tsx';
import { Spinner } from '../../shell/kit/spinner.tsx';

/**
 * `updating` exists only on the page, for the time between the user's choice and the host's
 * result.
 */
type UpgradeStatus = 'updating' | PresetUpgradeResult['status'];

/**
 * `as const` keeps the texts as literal keys, which `t` can check, instead of plain strings.
 * `Banner` looks up its entry by status, so a status without an entry here is a type error there.
 */
const BANNERS = {
  updating: {
    Icon: Spinner,
    text: 'halden.presetUpgrade.updatingHint',
    look: 'border-accent-line bg-accent-soft text-accent-ink',
  },
  success: { Icon: CircleCheck, text: 'halden.presetUpgrade.success', look: 'border-ok-line bg-ok-soft text-ok' },
  'reload-failed': {
    Icon: TriangleAlert,
    text: 'halden.presetUpgrade.reloadFailed',
    look: 'border-warn-line bg-warn-soft text-warn',
  },
  failed: { Icon: CircleX, text: 'halden.presetUpgrade.failed', look: 'border-bad-line bg-bad-soft text-bad' },
} as const;

interface PresetUpgradeDialogProps {
  /**
   * Null renders nothing. The request has to stay set while the result is shown, since the
   * versions and file lists are still drawn from it.
   */
  request: PresetUpgradeRequest | null;
  /** Undefined until the user has chosen to upgrade. */
  status: UpgradeStatus | undefined;
  /**
   * Receives the id of the request, so that the owner can tell which one was answered.
   */
  onResolve(requestId: string, choice: PresetUpgradeChoice): void;
  onRetry(): void;
  onClose(): void;
}

/** Asks whether a preset's files should be upgraded, and then shows the result. Only its buttons close it. */
export function PresetUpgradeDialog(props: PresetUpgradeDialogProps) {
  const { request, status } = props;
  const { t } = useTranslation();
  // Stands below the hook because React needs the same hooks on each render, with or without a
  // request.
  if (!request) return null;
  // `currentVersion` can be empty, and the version line then shows a dash in its place.
  const { preset, currentVersion, targetVersion, toAdd, toUpdate, preserved } = request;
  // Additions and updates become one list, additions first, with a note telling them apart. One
  // added and two updated files make three lines under one heading. With neither, the whole
  // section is left out.
  const changes = [
    ...toAdd.map((path) => ({ path, note: t('halden.presetUpgrade.kind.add') })),
    ...toUpdate.map((path) => ({ path, note: t('halden.presetUpgrade.kind.update') })),
  ];
  const title = (
    <span className="flex items-center gap-2">
      <TriangleAlert size={18} className="shrink-0 text-dot-run" />
      {t('halden.presetUpgrade.title', { preset })}
    </span>
  );

  return (
    <Dialog title={title} width={520}>
      <div className="mt-3 space-y-3 text-row">
        {status && <Banner status={status} />}
        <p className="text-ui tabular-nums">
          {t('halden.presetUpgrade.versionLine', { current: currentVersion || '—', target: targetVersion })}
        </p>
        <p className="text-ink-2">{t('halden.presetUpgrade.risk')}</p>
        {changes.length > 0 && <FileList heading={t('halden.presetUpgrade.willChange')} files={changes} />}
        {preserved.length > 0 && (
          <FileList heading={t('halden.presetUpgrade.preserved')} files={preserved.map((path) => ({ path }))}>
            <p className="mt-1.5 text-cap text-ink-3">{t('halden.presetUpgrade.preservedHint')}</p>
          </FileList>
        )}
      </div>
      <DialogActions>
        <Buttons {...props} requestId={request.requestId} />
      </DialogActions>
    </Dialog>
  );
}

/**
 * `role="status"` lets screen readers announce the change from progress to result without moving
 * the focus.
 */
function Banner({ status }: { status: UpgradeStatus }) {
  const { t } = useTranslation();
  const { Icon, text, look } = BANNERS[status];
  return (
    <p role="status" className={cn('flex gap-2 rounded-8 border px-3 py-2', look)}>
      <Icon size={14} className="mt-0.75 shrink-0" />
      <span className="text-ink-1">{t(text)}</span>
    </p>
  );
}

/**
 * The list scrolls by itself beyond its maximum height, so a long one does not push the buttons
 * away. Preserved files come without a note, because their heading already says what happens to
 * them. The children follow below the list and do not scroll with it.
 */
function FileList(props: { heading: string; files: { path: string; note?: string }[]; children?: ReactNode }) {
  return (
    <section>
      <h3 className="mb-1.5 font-semibold">{props.heading}</h3>
      <ul className="max-h-32 select-text overflow-y-auto rounded-8 bg-code px-3 py-2 text-cap">
        {props.files.map(({ path, note }) => (
          <li key={path} className="py-px wrap-anywhere">
            <code>{path}</code>
            {note && <span className="text-ink-3"> ({note})</span>}
          </li>
        ))}
      </ul>
      {props.children}
    </section>
  );
}

/**
 * Picks the buttons by status in three steps: running or done, then failed in some way, then not
 * yet answered. The order matters, as the second check accepts whatever status the first has left.
 */
function Buttons({ requestId, status, onResolve, onRetry, onClose }: PresetUpgradeDialogProps & { requestId: string }) {
  const { t } = useTranslation();
  // Both states share one button in the same position, so React keeps the element, and the busy
  // button turns into the one that closes the dialog.
  if (status === 'updating' || status === 'success') {
    return (
      <Button look="primary" className="w-full" busy={status === 'updating'} onClick={onClose}>
        {t(status === 'updating' ? 'halden.presetUpgrade.updating' : 'halden.presetUpgrade.done')}
      </Button>
    );
  }
  // `failed` and `reload-failed` arrive here. Retrying takes no id and no choice, since the user
  // has already agreed to the upgrade.
  if (status) {
    return (
      <>
        <Button onClick={onClose}>{t('halden.presetUpgrade.close')}</Button>
        <Button look="primary" onClick={onRetry}>
          {t('halden.presetUpgrade.retry')}
        </Button>
      </>
    );
  }
  // The initial focus is on postponing, so a key pressed by accident neither starts the upgrade
  // nor skips it.
  return (
    <>
      <Button look="text" className="mr-auto -ml-3.5 text-ink-2" onClick={() => onResolve(requestId, 'skip')}>
        {t('halden.presetUpgrade.skip')}
      </Button>
      <Button data-autofocus onClick={() => onResolve(requestId, 'later')}>
        {t('halden.presetUpgrade.later')}
      </Button>
      <Button look="primary" onClick={() => onResolve(requestId, 'upgrade')}>
        {t('halden.presetUpgrade.upgrade')}
      </Button>
    </>
  );
}
