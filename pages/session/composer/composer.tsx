import { Box } from 'lucide-react';
import {
  type ChangeEvent,
  type MouseEvent,
  memo,
  type ReactNode,
  type Ref,
  useEffect,
  useImperativeHandle,
  useMemo,
  useRef,
  useState,
  useSyncExternalStore,
} from 'react';
import { confirmLeaveWhileRecording } from '../../classic-chat/dictation/active-recorder.ts';
import { VoiceButton } from '../../classic-chat/dictation/voice-button.tsx';
import { McpChip } from '../../conversation/parts/mcp-chip.tsx';
import { cn } from '../../shell/base/class-names.ts';
import { useStableCallback } from '../../shell/base/stable-callback.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { useWindowEvent } from '../../shell/base/use-window-event.ts';
import { useStrayTyping } from '../../shell/kit/stray-typing.ts';
import { useHalden } from '../../shell/state/halden-context.ts';
import { getPresetStyle } from '../../work-area/model/preset-styles.ts';
import { WorkspacePicker } from '../../work-area/picker/workspace-picker.tsx';
import { createEditorHandle, type MentionEditorHandle } from '../editor/editor-handle.ts';
import { type EditorSources, MentionEditor } from '../editor/mention-editor.tsx';
import { type EditorPart, trimEditorParts } from '../model/prompt/editor-parts.ts';
import type { CapabilityCategory, CapabilityItem } from '../model/prompt/recent-capabilities.ts';
import { AgentButton, type AgentChoice } from '../pickers/agent-picker.tsx';
import { PermissionModeSwitch } from '../pickers/permission-mode-switch.tsx';
import { CONTROL } from '../pickers/picker-look.ts';
import { endKeyNotice } from '../requests/notice-time.ts';
import { ANSWER_FIELD } from '../requests/request-card.tsx';
import { type CapabilityLister, ComposerAddMenu } from './composer-add-menu.tsx';
import { ComposerNotice, type Notice, useTimedNotice } from './composer-notice.tsx';
import { SendButton } from './send-button.tsx';
import { keepToolbarFitted } from './toolbar-fit.ts';
import { useAttachments } from './use-attachments.ts';
import { WelcomeIcon } from './welcome-icon.tsx';

const ERROR_NOTICE_MS = 4000;
const INFO_NOTICE_MS = 2400;

const VOICE_TEXTS = {
  start: 'composer.voiceInput',
  stop: 'composer.stopRecording',
  transcribing: 'composer.transcribing',
  hint: 'composer.clickToStop',
} as const;

const TOOLBAR_GROUP = 'flex shrink-0 items-center gap-0.5 [zoom:var(--toolbar-scale,1)]';

export interface ComposerHandle extends Pick<MentionEditorHandle, 'focus'> {
  /** Adds lines to the draft, and stores it at once. */
  addLines(text: string): void;
}

export interface ComposerProps extends EditorSources, AgentChoice {
  ref?: Ref<ComposerHandle>;
  /** Resolves to false when the prompt was not sent; its text then comes back. */
  onSend(parts: EditorPart[], workspaceId?: string): unknown;
  onEmptyChange?(empty: boolean): void;
  /** Stops the run. Given only while there is one: Escape in the editor calls it. */
  onAbort?(): void;
  /** Takes the prompt while `busy`. */
  onQueue?(parts: EditorPart[]): void;
  /** A run is in progress: sending becomes queueing, and the send button stops the run. */
  busy?: boolean;
  disabled?: boolean;
  /** Shown for as long as the composer is disabled. */
  disabledMessage?: string;
  /** The session is being prepared. The user can go on writing meanwhile. */
  warming?: boolean;
  notice?: Notice | null;
  onDismissNotice?(): void;
  modelLabel?: string;
  modelIcon?: ReactNode;
  /** The model that the user expects, when another one has taken its place. A notice says so. */
  replacedModelLabel?: string;
  /** The user has closed that notice, or has submitted a prompt under it. */
  onAcceptModel?(): void;
  /** Without it there is no model button. */
  onPickModel?(): void;
  listSkills?: CapabilityLister;
  listMcps?: CapabilityLister;
  onManageCapabilities?(category: CapabilityCategory, awaitsConsent: boolean): void;
  showWorkspaceSelector?: boolean;
  /** The workspace in which the prompt will run, if it can be another than the selected one. */
  workspaceSelection?: { value: string; onChange(workspaceId: string): void; localOnly?: boolean };
  showWelcomeIcon?: boolean;
  preset?: string | null;
  welcomePreparing?: boolean;
}

/** The box in which a prompt is written and sent. Memoised, because its owner renders with every streamed token. */
export const Composer = memo(function Composer(props: ComposerProps) {
  const { busy = false, disabled = false, warming = false, showWorkspaceSelector = true } = props;
  const { workspaceSelection, drafts } = props;
  const { t } = useTranslation();
  const [selectedWsId, selectedSessionId] = useHalden(
    (halden) => [halden.selectedWsId, halden.selectedSessionId] as const,
  );
  const field = drafts.fieldOf(selectedSessionId);
  const editor = useMemo(() => createEditorHandle(field, props.workspaceRoot), [field, props.workspaceRoot]);
  const recording = useRef(false);
  useImperativeHandle(
    props.ref,
    () => ({
      focus: editor.focus,
      addLines(text) {
        editor.addLines(text);
        drafts.storeNow();
      },
    }),
    [editor, drafts],
  );
  const fileInput = useRef<HTMLInputElement>(null);
  const imageInput = useRef<HTMLInputElement>(null);
  const empty = useSyncExternalStore(field.subscribe, () => field.isEmpty);
  const { onEmptyChange } = props;
  useEffect(() => onEmptyChange?.(empty), [onEmptyChange, empty]);
  const [error, showError] = useTimedNotice('error', ERROR_NOTICE_MS);
  const [info, showInfo] = useTimedNotice('info', INFO_NOTICE_MS);
  const attachments = useAttachments(editor, disabled, showError);

  const workspaceId = workspaceSelection?.value ?? selectedWsId;
  const isLocal = useHalden(
    ({ workspaces }) => workspaces.find(({ id }) => id === workspaceId)?.workspaceType !== 'remote',
  );
  const [resets, setResets] = useState(0);
  const scope = `${workspaceId}:${selectedSessionId}:${resets}`;
  const [mcp, setMcp] = useStateUntil<string>(scope);
  /** For a refused prompt, whose text comes back too. */
  const bringBackMcp = useStableCallback((sent: string | null, sentFrom: string) => {
    if (sentFrom === scope) setMcp((picked) => picked ?? sent);
  });

  useEffect(() => {
    if (selectedSessionId === null) drafts.noteWorkspace(workspaceId);
  }, [selectedSessionId, workspaceId, drafts]);
  useWindowEvent('composer:clearSlashes', () => {
    // When a new task replaces an open session, that session's composer gets the event. Its draft must not change.
    drafts.fieldOf(null).removeSlashes();
    setResets((count) => count + 1);
  });

  // A user who types or tabs elsewhere keeps the focus.
  const startTyping = useStableCallback(() => {
    if (!disabled && !document.activeElement?.matches(':focus-visible')) editor.focus();
  });
  useWindowEvent('composer:focus', startTyping);
  const box = useRef<HTMLDivElement>(null);
  useStrayTyping(!empty, () => {
    const isForAnswer = empty || document.activeElement?.closest('[data-request-card]');
    if (disabled || !box.current || (isForAnswer && document.querySelector(ANSWER_FIELD))) return;
    // Under a request the empty composer is invisible until it has the focus, which only a visible field can take.
    box.current.style.visibility = 'visible';
    editor.focus();
    box.current.style.visibility = '';
  });
  // The session that is opened may be the shown one.
  useWindowEvent('halden:gotoSession', () => void requestAnimationFrame(startTyping));

  // biome-ignore lint/correctness/useExhaustiveDependencies: another project or session or a new task is a reason to start typing.
  useEffect(() => {
    // The control that has led here may still get the focus back in this frame.
    const frame = requestAnimationFrame(startTyping);
    return () => cancelAnimationFrame(frame);
  }, [disabled, workspaceId, selectedWsId, selectedSessionId, resets, startTyping]);

  async function submit() {
    if (attachments.attaching) return showInfo(t('composer.addingFiles'));
    if (disabled) return;
    if (warming) return showInfo(t('session.receivedConnecting'));
    const { onQueue, onSend } = props;
    // With large pictures, this takes long enough to write the next prompt.
    if (!busy && drafts.isSending(selectedSessionId))
      return void (field.isEmpty || showInfo(t('composer.stillSending')));
    // The first prompt opens its session, and this composer goes.
    if (selectedSessionId === null && recording.current && !(await confirmLeaveWhileRecording())) return;
    // The text for a new task may have got its pictures while another workspace was chosen.
    const moving = selectedSessionId === null ? editor.moveCopies(props.workspaceRoot) : null;
    if (moving !== null) await attachments.runJob(() => moving.then(() => null));
    // The user may have left meanwhile, and finds the prompt again in the view for a new task.
    if (!field.root.isConnected) return;
    const parts = trimEditorParts(editor.getParts());
    if (parts.length === 0 || (busy && !onQueue)) return;
    if (mcp) parts.push({ type: 'mcp', name: mcp });
    // Whoever writes a prompt after a request has gone knows to what Escape belongs.
    endKeyNotice();
    editor.focus();
    props.onAcceptModel?.();
    // It goes with the text. The next one may be picked before this prompt is accepted.
    setMcp(null);

    if (busy) {
      onQueue?.(parts);
      drafts.clear(selectedSessionId);
    } else {
      const otherWorkspace =
        showWorkspaceSelector && workspaceId !== selectedWsId ? (workspaceId ?? undefined) : undefined;
      const post = async () => (await onSend(parts, otherWorkspace)) !== false;
      if (!(await drafts.send(selectedSessionId, post))) bringBackMcp(mcp, scope);
    }
  }

  /** The button is disabled afterwards and would lose the focus, when the user wants to write what to do instead. */
  function stop() {
    props.onAbort?.();
    editor.focus();
  }

  function pickCapability(category: CapabilityCategory, { name, displayName }: CapabilityItem) {
    if (category === 'skills') return editor.insertSlash(name, displayName);
    setMcp(name);
    editor.focus();
  }

  function addChosenFiles({ target }: ChangeEvent<HTMLInputElement>) {
    attachments.addFiles([...(target.files ?? [])]);
    // Else choosing the same file again would be no change.
    target.value = '';
  }

  /** The free space of the box belongs to the field. */
  function pressBox(event: MouseEvent) {
    if (disabled || !(event.target instanceof HTMLElement) || !event.target.hasAttribute('data-free-space')) return;
    event.preventDefault();
    editor.focus();
  }

  const presetStyle = getPresetStyle(props.preset);
  const modelLabel = props.modelLabel || t('composer.selectModel');
  const blocked = disabled ? props.disabledMessage : undefined;
  return (
    <div ref={box} data-composer data-draft={!empty || undefined} className="@container w-full">
      {props.replacedModelLabel && (
        <ComposerNotice
          text={t('modelPicker.replaced', { previous: props.replacedModelLabel, next: modelLabel })}
          onDismiss={props.onAcceptModel}
        />
      )}
      {props.notice ? (
        <ComposerNotice {...props.notice} onDismiss={props.onDismissNotice} />
      ) : error ? (
        <ComposerNotice {...error} onDismiss={() => showError(null)} />
      ) : blocked ? (
        <ComposerNotice text={blocked} />
      ) : (
        info && <ComposerNotice {...info} onDismiss={() => showInfo(null)} />
      )}
      <div className="relative">
        {props.showWelcomeIcon && !(props.replacedModelLabel ?? props.notice ?? error ?? blocked ?? info) && (
          <WelcomeIcon emblem={presetStyle?.welcomeComposerIcon} swaying={props.welcomePreparing ?? false} />
        )}
        {/* biome-ignore lint/a11y/noStaticElementInteractions: the keyboard reaches the field and the add menu. */}
        <div
          data-free-space
          aria-busy={attachments.attaching}
          onMouseDown={pressBox}
          {...attachments.dropHandlers}
          className={cn(
            'relative rounded-16 border border-line-2 bg-surface pt-3.5 shadow-composer transition dark:bg-surface-2',
            disabled
              ? 'bg-surface-2'
              : 'ring-accent-ring has-[[role=textbox]:focus]:border-accent has-[[role=textbox]:focus]:ring-3',
            attachments.dropTarget && 'border-accent border-dashed bg-accent-soft dark:bg-accent-soft',
          )}
        >
          {mcp && (
            <div data-free-space className="flex px-4 pb-1.5">
              <McpChip
                name={mcp}
                removeLabel={t('composer.removeMcp', { name: mcp })}
                disabled={disabled}
                onRemove={() => {
                  setMcp(null);
                  editor.focus();
                }}
              />
            </div>
          )}
          <MentionEditor
            className={cn('px-4', props.showWelcomeIcon && 'min-h-15')}
            placeholder={t(
              busy ? 'composer.placeholderBusy' : (presetStyle?.composerPlaceholderKey ?? 'composer.placeholder'),
            )}
            disabled={disabled}
            searchFiles={props.searchFiles}
            listCommands={props.listCommands}
            workspaceRoot={props.workspaceRoot}
            recentFiles={props.recentFiles}
            drafts={props.drafts}
            sessionId={selectedSessionId}
            onSubmit={() => void submit()}
            onAbort={props.onAbort}
            onPasteFiles={attachments.addPasted}
            onTextRefused={showError}
          />
          <div
            ref={keepToolbarFitted}
            data-free-space
            data-toolbar
            className="relative flex h-12 items-center justify-between gap-2 px-2"
          >
            <div className={TOOLBAR_GROUP}>
              <ComposerAddMenu
                key={scope}
                workspaceId={workspaceId}
                disabled={disabled || warming}
                selectedMcp={mcp}
                listSkills={props.listSkills}
                listMcps={props.listMcps}
                onFiles={() => fileInput.current?.click()}
                onFolder={isLocal ? () => void attachments.chooseFolder() : undefined}
                onSelectImage={() => imageInput.current?.click()}
                onPick={pickCapability}
                onManage={props.onManageCapabilities}
              />
              <PermissionModeSwitch workspaceId={workspaceId} />
              <span className="mx-1.5 h-4 w-px bg-line-2" />
              {props.onPickModel && (
                <button
                  type="button"
                  data-composer-control
                  title={modelLabel}
                  aria-label={modelLabel}
                  onClick={props.onPickModel}
                  className={CONTROL}
                >
                  {props.modelIcon ?? <Box size={14} />}
                  <span data-composer-label className="max-w-48 truncate">
                    {modelLabel}
                  </span>
                </button>
              )}
              <AgentButton
                listAgents={props.listAgents}
                selectedAgent={props.selectedAgent}
                agentDisplayName={props.agentDisplayName}
                agentLocked={props.agentLocked}
                onAgentChange={(name) => {
                  props.onAgentChange?.(name);
                  editor.focus();
                }}
              />
            </div>
            <div className={TOOLBAR_GROUP}>
              <VoiceButton
                texts={VOICE_TEXTS}
                disabled={busy || disabled}
                recordingRef={recording}
                onTranscribed={(text) => editor.insertText(text)}
              />
              <SendButton
                busy={busy}
                warming={warming}
                attaching={attachments.attaching}
                canSend={!disabled && !empty}
                onSend={() => void submit()}
                onAbort={props.onAbort && stop}
              />
            </div>
          </div>
        </div>
      </div>
      {showWorkspaceSelector && (
        <WorkspacePicker
          className="mt-2 ml-1"
          value={workspaceId ?? undefined}
          onChange={workspaceSelection?.onChange}
          localOnly={workspaceSelection?.localOnly}
          disabled={disabled || warming}
        />
      )}
      <input ref={fileInput} type="file" multiple hidden onChange={addChosenFiles} />
      <input ref={imageInput} type="file" accept="image/*" hidden onChange={addChosenFiles} />
    </div>
  );
});

/** State that goes back to null whenever the scope changes. */
function useStateUntil<Value>(scope: unknown) {
  const [value, setValue] = useState<Value | null>(null);
  const [lastScope, setLastScope] = useState(scope);
  if (scope !== lastScope) {
    setLastScope(scope);
    setValue(null);
  }
  return [value, setValue] as const;
}
