/*
 * Turns the shared updater state into a single button. `displayStateOf` reduces the updater's
 * flags to one state, and a table gives that state its look, text and action. The only local state
 * is whether this very button started the running check, so two buttons on screen can differ
 * during a check and agree otherwise.
 */
import { useState } from 'react';
import { cn } from '../../shell/base/class-names.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { Spinner } from '../../shell/kit/spinner.tsx';
import type { UpdateState } from '../model/updater-store.ts';
import { useUpdater } from './use-updater.ts';

const LOOKS = {
  filled: 'border-transparent bg-update-button text-white',
  outlined: 'border-update-button text-update-button hover:bg-accent-soft dark:text-accent-ink',
  grey: 'border-line-2 bg-surface-2 text-ink-3',
};

interface Display {
  look: keyof typeof LOOKS;
  text: string;
  hint?: string;
  spins?: boolean;
  /**
   * Left out for states that offer no action. The button then has no click handler and is marked
   * as disabled for assistive technology.
   */
  press?: () => unknown;
}

/** The one control of the program's updates. In the sidebar it shows only while there is something to say. */
export function UpdateButton({ variant = 'sidebar' }: { variant?: 'sidebar' | 'settings' }) {
  const { t } = useTranslation();
  const updater = useUpdater();
  // Only the clicked button shows the progress of the check.
  const [checking, setChecking] = useState(false);
  // Resetting during render makes React render again at once, before the old state is painted. The
  // condition is false on that second pass, so it cannot loop.
  if (checking && updater.status !== 'checking') setChecking(false);

  const state = displayStateOf(updater, checking);
  if (state === 'idle' && variant === 'sidebar') return null;

  // The flag is cleared by the first render that finds another status than `checking`.
  // `checkForUpdate` therefore has to set that status before it first waits, or the progress would
  // vanish immediately.
  const check = () => {
    setChecking(true);
    return updater.checkForUpdate();
  };
  // Keyed by the return type of `displayStateOf`, so a state added there without a row here fails
  // to compile.
  const displays: Record<typeof state, Display> = {
    installing: { look: 'filled', text: t('update.exiting'), spins: true },
    idle: { look: 'outlined', text: t('settings.version.checkUpdate'), press: check },
    checking: { look: 'grey', text: t('settings.version.checking'), spins: true },
    'startup-confirm': { look: 'outlined', text: t('update.newVersionFound'), press: updater.confirmStartupUpdate },
    downloading: { look: 'filled', text: `${updater.downloadPercent}%`, hint: t('update.downloadingUpdate') },
    paused: { look: 'outlined', text: t('update.retry'), hint: t('update.pausedHint'), press: updater.retryDownload },
    downloaded: { look: 'filled', text: t('update.restartNow'), press: updater.installUpdate },
  };
  const { look, text, hint, spins, press } = displays[state];

  return (
    <button
      type="button"
      title={hint}
      // Not `disabled`: that would take the keyboard's focus away between one step and the next.
      aria-disabled={!press}
      onClick={press}
      className={cn(
        'flex h-7 w-full min-w-20 items-center justify-center gap-1.5 rounded-full border px-3',
        'whitespace-nowrap font-medium text-cap tabular-nums transition',
        LOOKS[look],
        look === 'filled' && press && 'hover:brightness-110',
        variant === 'sidebar' && 'duration-200 starting:translate-y-2 starting:opacity-0',
      )}
    >
      {spins && <Spinner size={12} className="text-current" />}
      {text}
    </button>
  );
}

/**
 * The order is the priority. With `installing` and `showInstallBar` both true the result is
 * `installing`, so the restart button cannot be pressed twice. `paused` counts only while the
 * progress bar is shown.
 */
function displayStateOf(state: UpdateState, checking: boolean) {
  if (state.installing) return 'installing';
  if (checking) return 'checking';
  if (state.showStartupConfirm) return 'startup-confirm';
  if (state.showInstallBar) return 'downloaded';
  if (state.showProgressBar) return state.paused ? 'paused' : 'downloading';
  return 'idle';
}
