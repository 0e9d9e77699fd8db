/*
 * Lets the user switch a workspace between two permission modes, and tells other components
 * whether a workspace has full access. Both read one module-wide store, keyed by workspace id, in
 * which the latest report wins. Reports come from the workspace list, from the host's answer after
 * mounting and from accepted switches. A switch goes to the host first and enters the store only
 * once accepted, so a refused one leaves the old mode on display.
 */
import { App, Dropdown } from 'antd';
import { Check, ChevronDown, KeyRound } from 'lucide-react';
import { type KeyboardEvent, useEffect, useEffectEvent, useRef, useState } from 'react';
import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';
import { cn } from '../../shell/base/class-names.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { dispatchWindowEvent } from '../../shell/base/window-events.ts';
import { getPermissionMode, updatePermissionMode } from '../../shell/host/workspace-host-client.ts';
import { useHalden } from '../../shell/state/halden-context.ts';
import { useDirectoryActivity } from '../../work-area/activity/activity-context.ts';
import { normalizePermissionMode, type OfferedMode, permissionModes } from '../model/prompt/permission-modes.ts';
import { CONTROL, moveFocusByArrows } from './picker-look.ts';

/**
 * The menu's rows, in this order.
 */
const MODES: readonly OfferedMode[] = ['smart', 'allow'];

/** The mode of each workspace as reported last. Each session mounts its own switch, which shows this until the host answers. */
const reportedModes = createStore<Record<string, OfferedMode>>(() => ({}));

interface PermissionModeSwitchProps {
  /** The workspace in which the prompt will run, which need not be the selected one. */
  workspaceId: string | null;
  /**
   * Drops the visible label and the arrow. The button keeps its name for screen readers.
   */
  iconOnly?: boolean;
  /**
   * Called for each adopted report, including those from the list and the host, not just when the
   * user switches.
   */
  onModeChange?(mode: OfferedMode): void;
}

/** Shows and changes how freely the agent of a workspace may act. */
export function PermissionModeSwitch({ workspaceId, iconOnly = false, onModeChange }: PermissionModeSwitchProps) {
  const { t } = useTranslation();
  const { message } = App.useApp();
  const workspace = useHalden(({ workspaces }) => workspaces.find(({ id }) => id === workspaceId));
  // One running session in the workspace's directory is enough to block switching. An unknown
  // workspace or missing activity counts as idle.
  const running = Boolean(useDirectoryActivity(workspace?.path)?.runningSessionIds.length);
  const [mode, adopt] = useWorkspaceMode(workspaceId, workspace?.permissionMode, onModeChange);
  const [switching, setSwitching] = useState(false);
  const [open, setOpen] = useState(false);
  const button = useRef<HTMLButtonElement>(null);
  const disabled = switching || running || !workspaceId;
  // Closes an open menu when a run starts or the workspace goes away. Setting state while
  // rendering is allowed here because the condition is false in the repeated render, which ends
  // the loop.
  if (open && disabled) setOpen(false);

  function close() {
    setOpen(false);
    button.current?.focus();
  }

  async function switchTo(target: OfferedMode) {
    // Guards the call itself as well as the buttons. Choosing the mode that is already shown sends
    // nothing to the host.
    if (!workspaceId || disabled || target === mode) return;
    close();
    // Sent after the button has got the focus, so that a listener can move it on to the composer.
    dispatchWindowEvent('composer:focus');
    setSwitching(true);
    // A rejected call counts as a refusal, so the lines below run in either case and the switch
    // does not stay blocked.
    const accepted = await updatePermissionMode(workspaceId, target).catch(() => false);
    setSwitching(false);
    if (!accepted) return void message.error(t('permissionMode.switchFailed'));
    // Uses the id from the time of the click. If the component shows another workspace by now, the
    // mode is still stored under the right one.
    adopt(workspaceId, target);
    void message.success(t('permissionMode.switched', { mode: t(permissionModes[target].label) }));
  }

  function panelKeyDown(event: KeyboardEvent) {
    // Escape and Tab both close the menu and give the focus back to the button. Other keys go to
    // the arrow navigation.
    if (event.key !== 'Escape' && event.key !== 'Tab') return moveFocusByArrows(event);
    event.preventDefault();
    // Keeps handlers further up from acting on the same key press, for example by closing
    // something else on Escape.
    event.stopPropagation();
    close();
  }

  const panel = (
    <div
      role="menu"
      onKeyDown={panelKeyDown}
      className="w-90 max-w-[calc(100vw-16px)] rounded-8 bg-raised p-1 shadow-floating"
    >
      {MODES.map((each) => (
        <button
          key={each}
          ref={open && each === mode ? focusWhenPlaced : undefined}
          type="button"
          role="menuitemradio"
          aria-checked={each === mode}
          disabled={disabled}
          onClick={() => void switchTo(each)}
          className={cn(
            'block w-full rounded-6 px-2.5 py-1.5 text-left text-row -outline-offset-2',
            each === mode ? 'bg-accent-soft' : 'enabled:hover:bg-hover',
          )}
        >
          <span className="flex items-center justify-between gap-2">
            {t(permissionModes[each].label)}
            {each === mode && <Check size={14} className="text-accent-ink" />}
          </span>
          <span className="block text-cap text-ink-3">{t(permissionModes[each].description)}</span>
        </button>
      ))}
    </div>
  );

  const label = t(permissionModes[mode].label);
  return (
    <Dropdown
      destroyOnHidden
      trigger={['click']}
      placement="topRight"
      // In a narrow window the menu fits on neither side of the button.
      align={{ overflow: { adjustX: true, adjustY: true, shiftX: true } }}
      open={open}
      onOpenChange={setOpen}
      popupRender={() => panel}
    >
      <button
        ref={button}
        type="button"
        data-composer-control
        aria-label={label}
        aria-haspopup="menu"
        aria-expanded={open}
        // While switching it keeps the focus, which a disabled button would lose.
        disabled={disabled && !switching}
        aria-disabled={disabled}
        title={t(running ? 'permissionMode.taskRunning' : permissionModes[mode].description)}
        className={cn(CONTROL, 'aria-disabled:text-off')}
      >
        <KeyRound size={14} />
        {!iconOnly && (
          <>
            <span data-composer-label>{label}</span>
            <ChevronDown data-composer-label size={12} className="-ml-0.5" />
          </>
        )}
      </button>
    </Dropdown>
  );
}

/** Whether the workspace's mode is known to be full access. */
export function useFullAccess(workspaceId: string): boolean {
  const listed = useHalden(({ workspaces }) => workspaces.find(({ id }) => id === workspaceId)?.permissionMode);
  const reported = useStore(reportedModes, (modes) => modes[workspaceId]);
  // A report outranks the list: with 'smart' reported and 'allow' listed, the result is false. A
  // workspace found in neither gives false too.
  return (reported ?? listed) === 'allow';
}

/** The mode as the host or the workspace list reported it last. That of another workspace is never shown. */
function useWorkspaceMode(
  workspaceId: string | null,
  listedMode: string | null | undefined,
  onModeChange: PermissionModeSwitchProps['onModeChange'],
) {
  const reported = useStore(reportedModes, (modes) => modes[workspaceId ?? '']);
  // Takes the id as an argument, because a report may concern a workspace that is no longer shown.
  // The store merges the new entry, so the modes of other workspaces stay.
  function adopt(id: string, value: unknown) {
    const mode = normalizePermissionMode(value);
    reportedModes.setState({ [id]: mode });
    onModeChange?.(mode);
  }
  // Lets the effects below call the owner's latest handler without depending on it. As a
  // dependency, a handler created anew on each render would ask the host again each time.
  const onReported = useEffectEvent(adopt);

  // Runs before the effect that asks the host, so on mounting the host's later answer replaces the
  // listed mode. A later change in the list replaces that answer in turn.
  useEffect(() => {
    if (workspaceId && listedMode) onReported(workspaceId, listedMode);
  }, [workspaceId, listedMode]);

  useEffect(() => {
    if (!workspaceId) return;
    // An answer that arrives after the workspace has changed or the switch has gone is neither
    // stored nor passed to the owner.
    let current = true;
    getPermissionMode(workspaceId).then(
      // Without an answer, the listed mode stays.
      (mode) => current && mode && onReported(workspaceId, mode),
      () => {},
    );
    return () => {
      current = false;
    };
  }, [workspaceId]);

  // Before the first report, the listed mode is shown in its normalized form, so the button has a
  // valid mode from the first render.
  return [reported ?? normalizePermissionMode(listedMode), adopt] as const;
}

/** The kit shows its popup one frame after it has mounted the content. */
function focusWhenPlaced(element: HTMLElement | null) {
  // React calls the returned function when the row unmounts or loses this ref. A menu that closes
  // within the frame therefore does not take the focus back.
  const frame = requestAnimationFrame(() => element?.focus({ preventScroll: true }));
  return () => cancelAnimationFrame(frame);
}
