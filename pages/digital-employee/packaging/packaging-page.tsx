/*
 * Lets the user choose, run, add, edit and remove the build schemes of the selected workspace. All
 * requests and their results live in usePackaging; the components here render that state and keep
 * only the state of the open editor themselves. WorkspacePackaging decides between the notice for
 * an unreadable file, the empty state and the full view, and passes the same packaging object
 * down. Changes to the list are handed to its save as functions, not as finished lists, because it
 * reads the file again before it writes.
 */
import type { DeliveryScheme, PackageStatus } from '@velmor/shared/digital-employee/packaging';
import { connectionTarget } from '@velmor/shared/digital-employee/project-config';
import { Select } from 'antd';
import { FolderOpen, Package, PackageOpen, Pencil, Play, Plus, Trash2 } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { withVisibleMarks } from '../../shell/base/text-values.ts';
import { type MessageKey, useTranslation } from '../../shell/base/translation.ts';
import { Badge } from '../../shell/kit/badge.tsx';
import { Button } from '../../shell/kit/button.tsx';
import { useConfirm } from '../../shell/kit/confirm.tsx';
import { EmptyState } from '../../shell/kit/empty-state.tsx';
import { IconButton } from '../../shell/kit/icon-button.tsx';
import { ScrollingColumn } from '../../shell/kit/scrolling-column.tsx';
import { useHalden } from '../../shell/state/halden-context.ts';
import { Notice } from '../form/notice.tsx';
import { workspaceName } from '../form/workspace-name.ts';
import { RunLog } from './run-log.tsx';
import { SchemeEditor } from './scheme-editor.tsx';
import { type Packaging, usePackaging } from './use-packaging.ts';

/**
 * The "satisfies" clause makes a status without a label a type error.
 */
const packageStatusLabels = {
  IDLE: 'halden.digitalEmployeeText.text152',
  RUNNING: 'halden.digitalEmployeeText.text153',
  SUCCEEDED: 'halden.digitalEmployeeText.text009',
  FAILED: 'halden.digitalEmployeeText.text154',
  UNKNOWN: 'halden.digitalEmployeeText.text197',
} as const satisfies Record<PackageStatus['status'], MessageKey>;

/**
 * Indexed by the same statuses as the labels, so one that is missing here fails to compile where
 * the badge reads it.
 */
const STATUS_TONES = { IDLE: 'neutral', RUNNING: 'accent', SUCCEEDED: 'ok', FAILED: 'bad', UNKNOWN: 'warn' } as const;

/** Builds and releases the selected workspace with the commands that are stored in the project. */
export function PackagingPage() {
  const { t } = useTranslation();
  // Undefined if nothing is selected or the selected id is no longer in the list; the page then
  // asks for a workspace.
  const workspace = useHalden(({ workspaces, selectedWsId }) => workspaces.find(({ id }) => id === selectedWsId));
  if (!workspace) return <EmptyState icon={Package} title={t('halden.digitalEmployeeText.text062')} />;
  // The key creates a new page for each workspace.
  return <WorkspacePackaging key={workspace.id} workspaceId={workspace.id} name={workspaceName(workspace, t)} />;
}

/**
 * "configured" has three states: null shows neither view, false the empty state and true the
 * schemes. It stays null when the first read fails, so no scheme can be added to a file whose
 * content is unknown.
 */
function WorkspacePackaging({ workspaceId, name }: { workspaceId: string; name: string }) {
  const { t } = useTranslation();
  const packaging = usePackaging(workspaceId);
  const { schemes, configured, unreadable, error, saving } = packaging;
  // Opens the editor when set, and is also the state before editing with which withEdits compares
  // the result. It must therefore stay as it was when the editor opened.
  const [edited, setEdited] = useState<DeliveryScheme | null>(null);
  /** An error may remain from an earlier run. */
  const [refused, setRefused] = useState(false);
  // The status is partial: an answer to a run may carry data without a status, which counts as
  // idle.
  const status = packaging.status.status ?? 'IDLE';

  // Clears the refusal, so that the editor does not open with the message of an earlier attempt.
  const edit = (scheme: DeliveryScheme) => {
    setEdited(scheme);
    setRefused(false);
  };
  // The id is "scheme-" and the current time in milliseconds. As no stored scheme has it, the
  // editor treats the scheme as new and withEdits appends it.
  const add = () => edit({ id: `scheme-${Date.now()}`, name: '', command: '', artifactPatterns: ['dist/**'] });
  const save = async (before: DeliveryScheme, after: DeliveryScheme) => {
    // The editor closes only after the list was saved. Otherwise it stays open with the user's
    // input and shows the error, also when reading the file before the save has failed.
    if (await packaging.save((stored) => withEdits(stored, before, after))) setEdited(null);
    else setRefused(true);
  };

  return (
    <>
      <ScrollingColumn className="max-w-4xl gap-4 px-4 py-5 sm:px-7">
        <header className="flex items-start gap-4">
          <div className="min-w-0 flex-1">
            <h2 className="text-title">{t('halden.digitalEmployeeText.text160')}</h2>
            <p className="text-ink-3 text-row wrap-anywhere">
              <span className="en:mr-1">{t('halden.digitalEmployeeText.text161')}</span>
              {name} {t('halden.digitalEmployeeText.text162').trim()}
            </p>
          </div>
          <Badge tone={STATUS_TONES[status]}>{t(packageStatusLabels[status])}</Badge>
        </header>
        {unreadable && <Notice tone="bad">{unreadable}</Notice>}
        {configured && <ConfiguredPackaging packaging={packaging} onAdd={add} onEdit={edit} />}
        {configured === false && (
          <div className="grid flex-1">
            <EmptyState
              icon={Package}
              title={t('halden.digitalEmployeeText.text163')}
              description={t('halden.digitalEmployeeText.text164')}
            >
              <Button look="primary" icon={<Plus size={14} />} onClick={add}>
                {t('halden.digitalEmployeeText.text165')}
              </Button>
            </EmptyState>
          </div>
        )}
      </ScrollingColumn>
      {edited && (
        <SchemeEditor
          scheme={edited}
          isNew={!schemes.some(({ id }) => id === edited.id)}
          saving={saving}
          error={refused ? error : ''}
          onSave={(scheme) => void save(edited, scheme)}
          onClose={() => setEdited(null)}
        />
      )}
    </>
  );
}

/** Changes only the fields that the user has edited, because the file may have changed since the editor was opened. */
function withEdits(stored: DeliveryScheme[], before: DeliveryScheme, after: DeliveryScheme): DeliveryScheme[] {
  // Applies to a new scheme, but also to one that was removed from the file while it was being
  // edited: it is added again with all its fields.
  if (!stored.some(({ id }) => id === after.id)) return [...stored, after];
  // Compares JSON texts, because equal pattern lists may be different arrays. A field that is
  // missing before and undefined after gives undefined on both sides and is no edit, while a
  // cleared confirmation is one.
  const isEdited = ([key, value]: [string, unknown]) =>
    JSON.stringify(value) !== JSON.stringify(before[key as keyof DeliveryScheme]);
  // If the name changes from "Release" to "Publish" and nothing else does, this is { name:
  // 'Publish' }.
  const edits = Object.fromEntries(Object.entries(after).filter(isEdited));
  // The edits go over the stored scheme, so a confirmation that was changed in the file meanwhile
  // survives. The scheme keeps its place in the list.
  return stored.map((scheme) => (scheme.id === after.id ? { ...scheme, ...edits } : scheme));
}

interface ConfiguredPackagingProps {
  /**
   * The one result of usePackaging in WorkspacePackaging. A second call of the hook would have its
   * own state.
   */
  packaging: Packaging;
  onAdd(): void;
  onEdit(scheme: DeliveryScheme): void;
}

/**
 * While a run is going on, the choice of the scheme, the start and both open buttons are disabled,
 * so the shown scheme cannot be switched under a running build.
 */
function ConfiguredPackaging({ packaging, onAdd, onEdit }: ConfiguredPackagingProps) {
  const { t } = useTranslation();
  const confirm = useConfirm();
  const { schemes, selected, status, error } = packaging;
  // Follows both the answer to the start and the later progress events, since both set the status.
  const running = status.status === 'RUNNING';
  // Only for a scheme with an MCP connection. Its command is just a name such as "MCP:release", so
  // the target and the settings of the connection are shown as well, and the user sees what would
  // be started.
  const job = selected?.mcp && connectionTarget(selected.mcp.connection);

  const run = () => {
    // There is no selected scheme when the list is empty.
    if (!selected) return;
    // Resolves to true even if the host refuses the run, because packaging.run reports a failure
    // through the error on the page and not through a result.
    const start = async () => {
      // Passes the scheme as it is shown. If the host answers that it has changed, the hook loads
      // the list again and asks the user to look at it, instead of running the new version.
      await packaging.run(selected);
      return true;
    };
    // The scheme's own text is the question. Without one, the run starts at once.
    if (selected.confirmation) confirm({ title: selected.confirmation, onConfirm: start });
    else void start();
  };

  return (
    <>
      <section className="rounded-12 border border-line">
        <div className="flex items-center justify-between gap-4 px-4 pt-3">
          <h3 className="text-ink-2 text-row">{t('halden.digitalEmployeeText.text166')}</h3>
          <button type="button" onClick={onAdd} className="rounded-4 text-accent-ink text-row hover:underline">
            {t('halden.digitalEmployeeText.text165')}
          </button>
        </div>
        <div className="px-4 pt-2 pb-4">
          <Select
            aria-label={t('halden.digitalEmployeeText.text166')}
            className="w-full"
            disabled={running}
            options={schemes.map(({ id, name }) => ({ value: id, label: name }))}
            value={selected?.id}
            // Also called when the user chooses the scheme that is already shown.
            onSelect={packaging.select}
          />
          {selected && (
            <dl className="mt-3 grid gap-1">
              <Fact name={t('halden.digitalEmployeeText.text167')}>
                {withVisibleMarks(job ? `${selected.command} (${job.target})` : selected.command)}
              </Fact>
              {job && job.settings.length > 0 && (
                <Fact name={t('halden.digitalEmployeeText.text199')}>{withVisibleMarks(job.settings.join('\n'))}</Fact>
              )}
              <Fact name={t('halden.digitalEmployeeText.text168')}>{selected.workingDirectory || '.'}</Fact>
              <Fact name={t('halden.digitalEmployeeText.text169')}>{selected.artifactPatterns.join('、')}</Fact>
            </dl>
          )}
        </div>
      </section>
      <div className="flex flex-wrap gap-2">
        <Button look="primary" busy={running} icon={<Play size={14} />} disabled={!selected || running} onClick={run}>
          {t(running ? 'halden.digitalEmployeeText.text170' : 'halden.digitalEmployeeText.text171')}
        </Button>
        <Button icon={<PackageOpen size={14} />} disabled={running} onClick={packaging.openArtifact}>
          {t('halden.digitalEmployeeText.text172')}
        </Button>
        <Button icon={<FolderOpen size={14} />} disabled={running} onClick={packaging.openOutput}>
          {t('halden.digitalEmployeeText.text173')}
        </Button>
      </div>
      <dl className="grid gap-1 empty:hidden">
        {status.command && <Fact name={t('halden.digitalEmployeeText.text174')}>{status.command}</Fact>}
        {status.artifactPath && <Fact name={t('halden.digitalEmployeeText.text175')}>{status.artifactPath}</Fact>}
      </dl>
      {status.error && status.status !== 'UNKNOWN' && <Notice tone="bad">{status.error}</Notice>}
      {status.error && status.status === 'UNKNOWN' && (
        <Notice tone="warn">{t('halden.digitalEmployeeText.text198', { value: status.error })}</Notice>
      )}
      {error && <Notice tone="bad">{error}</Notice>}
      <SchemeList packaging={packaging} onEdit={onEdit} />
      <RunLog lines={status.logs ?? []} running={running} />
    </>
  );
}

/**
 * Editing goes up to WorkspacePackaging, which owns the editor, while removing is done here after
 * a confirmation.
 */
function SchemeList({ packaging, onEdit }: Pick<ConfiguredPackagingProps, 'packaging' | 'onEdit'>) {
  const { t } = useTranslation();
  const confirm = useConfirm();
  const { schemes, save } = packaging;
  const remove = ({ id, name }: DeliveryScheme) =>
    confirm({
      title: t('halden.digitalEmployeeText.text159', { value: name }),
      confirmText: t('halden.digitalEmployeeText.text085'),
      danger: true,
      // Filters what the file holds now and not the schemes on the page, so one that was added
      // meanwhile is kept. Removing the last scheme leaves an empty list. The result tells whether
      // the list was saved.
      onConfirm: () => save((stored) => stored.filter((each) => each.id !== id)),
    });
  return (
    <ul className="flex flex-wrap gap-2">
      {schemes.map((scheme) => (
        <li key={scheme.id} className="flex max-w-full items-center rounded-6 border border-line py-0.5 pr-0.5 pl-2.5">
          <span title={scheme.name} className="mr-1 min-w-0 truncate text-row">
            {scheme.name}
          </span>
          <IconButton size={24} title={t('halden.digitalEmployeeText.text078')} onClick={() => onEdit(scheme)}>
            <Pencil size={14} />
          </IconButton>
          <IconButton size={24} title={t('halden.digitalEmployeeText.text085')} onClick={() => remove(scheme)}>
            <Trash2 size={14} />
          </IconButton>
        </li>
      ))}
    </ul>
  );
}

/**
 * One name and its value, to be placed inside a dl. The value keeps its line breaks, which the
 * settings need, as they are joined with "\n".
 */
function Fact({ name, children }: { name: string; children: ReactNode }) {
  return (
    <div className="flex en:gap-1 text-row">
      <dt className="shrink-0 text-ink-3">{name}</dt>
      <dd className="min-w-0 select-text whitespace-pre-line wrap-anywhere">
        <code className="text-cap">{children}</code>
      </dd>
    </div>
  );
}
