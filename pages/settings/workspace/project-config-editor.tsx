/*
 * Loads a workspace's config file as text, lets the user edit it and writes it back whole.
 * `useProjectConfig` holds the typed text beside the text last known to be stored, and the
 * difference between the two drives the unsaved mark, the save button and the guard on reloading.
 * Before a write the file is read again, and the user is asked if its content has changed since.
 */
import { fieldsOf } from '@velmor/shared/is-record';
import { Input } from 'antd';
import { FileCog, RefreshCw, Save } from 'lucide-react';
import { useEffect, useMemo, useRef, useState } from 'react';
import type { AgentServerClient } from '../../shell/agent-server/agent-server-client.ts';
import { ApiError } from '../../shell/agent-server/api-error.ts';
import { messageOf } from '../../shell/base/error-message.ts';
import { useStableCallback } from '../../shell/base/stable-callback.ts';
import { i18n, useTranslation } from '../../shell/base/translation.ts';
import { Button } from '../../shell/kit/button.tsx';
import { CenteredSpinner } from '../../shell/kit/centered-spinner.tsx';
import { useConfirm } from '../../shell/kit/confirm.tsx';
import { PageShell } from '../../shell/kit/page-shell.tsx';
import { toast } from '../../shell/kit/toast.ts';
import { useTypedInput } from '../../shell/kit/typed-input.ts';
import { useHalden } from '../../shell/state/halden-context.ts';
import { jsonErrorOf, toPrettyJson } from '../model/jsonc-text.ts';

/** Edits ".zarn/zarn.jsonc" of the selected workspace. */
export function ProjectConfigEditor() {
  const workspaceId = useHalden((halden) => halden.selectedWsId);
  // Keyed, so that the text of one workspace can never be saved into another.
  return <Editor key={workspaceId} workspaceId={workspaceId} />;
}

function Editor({ workspaceId }: { workspaceId: string }) {
  const { t } = useTranslation();
  const { text, setText, dirty, loading, saving, readError, load, save } = useProjectConfig(workspaceId);
  const { onInput, leave } = useTypedInput({ stored: !dirty });
  // `null` means that the text parses. Anything else blocks saving and is shown above the text
  // area.
  const jsonError = useMemo(() => jsonErrorOf(text), [text]);
  // With unsaved text the load is handed to `leave` instead of being run directly, because loading
  // overwrites what was typed.
  const reload = () => (dirty ? leave(() => void load()) : void load());
  const invalid = jsonError === null ? undefined : t('halden.config.jsonInvalid', { msg: jsonError });

  function content() {
    // Only an empty editor gives way to the spinner. During a reload the present text stays
    // visible.
    if (loading && text === '') return <CenteredSpinner />;
    // A failed read hides the text area but leaves the text in state. The next load clears the
    // error first, so the editor comes back while that load runs.
    if (readError !== null) {
      return (
        <div role="alert" className="flex flex-col items-center justify-center gap-3">
          <FileCog size={32} className="text-ink-3" />
          <p className="wrap-anywhere max-w-md select-text text-center text-bad text-row">{readError}</p>
        </div>
      );
    }
    return (
      <div>
        <div className="-mx-1 sticky top-0 z-1 flex h-6 justify-between bg-surface px-1 text-cap">
          <span className="text-warn">{dirty && t('halden.config.unsaved')}</span>
          <span title={invalid} className="max-w-1/2 truncate text-bad">
            {invalid}
          </span>
        </div>
        <Input.TextArea
          aria-label={t('halden.config.title')}
          aria-invalid={jsonError !== null}
          spellCheck={false}
          value={text}
          onInput={onInput}
          onChange={(event) => setText(event.target.value)}
          className="block min-h-[60vh] resize-y rounded-8 bg-code p-3 font-mono text-cap leading-5 [font-variant-ligatures:none] [text-autospace:no-autospace]"
        />
      </div>
    );
  }

  return (
    <PageShell
      description={t('halden.config.description')}
      actions={
        <>
          <Button look="text" size="small" icon={<RefreshCw size={14} />} onClick={reload}>
            {t('halden.config.reload')}
          </Button>
          <Button
            look="primary"
            size="small"
            icon={<Save size={14} />}
            busy={saving}
            disabled={!dirty || jsonError !== null}
            onClick={() => void save()}
          >
            {t('halden.config.save')}
          </Button>
        </>
      }
    >
      {content()}
    </PageShell>
  );
}

function useProjectConfig(workspaceId: string) {
  const { t } = useTranslation();
  const confirm = useConfirm();
  const client = useHalden((halden) => halden.client);
  const [text, setText] = useState('');
  const [savedText, setSavedText] = useState('');
  const [loading, setLoading] = useState(false);
  const [saving, setSaving] = useState(false);
  const [readError, setReadError] = useState<string | null>(null);
  // Number of the newest load. Zero also tells `loadUnlessEdited` that no load has begun yet.
  const latestLoad = useRef(0);
  // Derived by comparison, so typing a change and then undoing it by hand makes the text clean
  // again.
  const dirty = text !== savedText;

  // Only the newest load may change the state. If load 1 is still waiting when load 2 starts, load
  // 1 later finds 1 against 2 and returns; it also leaves `loading` alone, since load 2 is the one
  // that ends it. A call without client or workspace returns before counting.
  async function load() {
    if (!client || !workspaceId) return;
    const ownLoad = ++latestLoad.current;
    setLoading(true);
    setReadError(null);
    try {
      const loaded = toPrettyJson(await client.readZarnConfigFile(workspaceId, 'project'));
      if (ownLoad !== latestLoad.current) return;
      setText(loaded);
      setSavedText(loaded);
    } catch (error) {
      if (ownLoad !== latestLoad.current) return;
      setReadError(reasonOf(error) || t('halden.config.readFailed'));
    }
    setLoading(false);
  }

  // The question is not awaited, so `saving` ends as soon as it has been asked. The write then
  // runs from `onConfirm` with the text as it was when save was pressed.
  async function save() {
    if (!client || !workspaceId) return;
    setSaving(true);
    if (await isChangedElsewhere(client)) {
      confirm({
        danger: true,
        title: t('halden.config.changedTitle'),
        description: t('halden.config.changedDescription'),
        confirmText: t('halden.config.replace'),
        onConfirm: () => write(client),
      });
    } else {
      await write(client);
    }
    setSaving(false);
  }

  /** Agents, digital employees and the user's own editor write this file too. */
  async function isChangedElsewhere(server: AgentServerClient): Promise<boolean> {
    try {
      const stored = toPrettyJson(await server.readZarnConfigFile(workspaceId, 'project'));
      // Both sides are formatted alike, so a difference in layout alone is no change. `savedText`
      // needs it too: after a write it holds the text just as the user typed it.
      return stored !== toPrettyJson(savedText);
    } catch {
      // The write says what is wrong.
      return false;
    }
  }

  /** Returns whether it worked. */
  async function write(server: AgentServerClient): Promise<boolean> {
    try {
      await server.writeZarnConfigFile(workspaceId, 'project', text);
      // This is the text that was sent, not what the editor holds by now. Anything typed during
      // the write still differs from it and stays marked as unsaved. A failed write skips this
      // line, so the text stays unsaved as well.
      setSavedText(text);
      toast.success(t('halden.config.saved'));
      return true;
    } catch (error) {
      toast.error(reasonOf(error) || t('halden.agents.loadFailed'));
      return false;
    }
  }

  // A restart of the server brings a new client, and must not discard what the user has typed. But a text typed before
  // the first load would be saved over a file that the user has never seen.
  const loadUnlessEdited = useStableCallback(() => {
    if (!dirty || latestLoad.current === 0) void load();
  });
  useEffect(() => {
    if (client) loadUnlessEdited();
  }, [client, loadUnlessEdited]);

  return { text, setText, dirty, loading, saving, readError, load, save };
}

/**
 * A missing folder gets a translated message with the folder's name from the error's details.
 * Other errors keep their own message; if that is empty, the callers' `||` puts in a general text.
 */
function reasonOf(error: unknown): string {
  if (!(error instanceof ApiError && error.code === 'folder_missing')) return messageOf(error);
  return i18n.t('halden.config.folderMissing', { folder: String(fieldsOf(error.details).folder) });
}
