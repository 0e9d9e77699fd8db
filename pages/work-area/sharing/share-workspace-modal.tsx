/*
 * Shows the sharing dialog and leads the user through its views: a chooser, access to the running
 * workspace, and the template views. OpenModal holds the state that must survive a change of view,
 * namely the template name, the pending choice of remote access and the copied mark. The panels
 * receive it as props and report back through the setters. PARENTS defines the way back, which the
 * back button and Escape share.
 */
import { ArrowLeft, KeyRound, LayoutTemplate } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useCopiedKey } from '../../conversation/parts/copied-key.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { Badge } from '../../shell/kit/badge.tsx';
import { Dialog } from '../../shell/kit/dialog.tsx';
import { IconButton } from '../../shell/kit/icon-button.tsx';
import type { ShareField } from '../model/share-fields.ts';
import { type RemoteAccessChoice, ShareAccessPanel } from './share-access-panel.tsx';
import { ShareOptionCard } from './share-option-card.tsx';
import { ShareTemplatePanel, type TemplatePublishing, type TemplateView } from './share-template-panel.tsx';

const COPIED_SHOWN_MS = 2000;

type ShareView = 'chooser' | 'access' | TemplateView;

interface ShareWorkspaceModalProps extends TemplatePublishing {
  open: boolean;
  onClose(): void;
  title?: string;
  workspaceName: string;
  workspaceDetail: string;
  fields: readonly ShareField[];
  /**
   * When it is absent, remote access counts as off for the pending choice.
   */
  remoteAccess?: RemoteAccessChoice;
  note?: string;
  onOpenBots?(): void;
}

/** Where the back button and Escape lead. */
const PARENTS: Record<ShareView, ShareView | null> = {
  chooser: null,
  access: 'chooser',
  template: 'chooser',
  'template-public': 'template',
  'template-team': 'template',
};

/** Shares a workspace as a template, or gives access to the running one. Every opening starts anew. */
export function ShareWorkspaceModal({ open, ...props }: ShareWorkspaceModalProps) {
  // The state lives in OpenModal, which is mounted only while open is true. Closing therefore
  // discards the view, the typed name and an unsaved choice; state moved up into this component
  // would survive.
  return open ? <OpenModal {...props} /> : null;
}

function OpenModal(props: Omit<ShareWorkspaceModalProps, 'open'>) {
  // Whatever isn't named here ends up in publishing and goes to the template panel. A new prop
  // that has nothing to do with publishing must be added to this list.
  const { onClose, title, workspaceName, workspaceDetail, fields, remoteAccess, note, onOpenBots, ...publishing } =
    props;
  const { t } = useTranslation();
  const [view, setView] = useState<ShareView>('chooser');
  const name = workspaceName.trim() || t('shareWorkspace.workspace');
  const defaultTemplateName = t('halden.shareModal.nameOfTemplate', { name });
  // The default counts only on the first render. If the workspace is renamed while the dialog is
  // open, the placeholder follows, but the name in the input stays as it is.
  const [templateName, setTemplateName] = useState(defaultTemplateName);
  const remoteEnabled = remoteAccess?.enabled ?? false;
  const [pendingRemoteAccess, setPendingRemoteAccess] = useState(remoteEnabled);
  // Runs when the reported value flips, and then replaces the pending choice. A new remoteAccess
  // object with the same enabled value, for example one that only sets busy, leaves an unsaved
  // choice alone.
  useEffect(() => setPendingRemoteAccess(remoteEnabled), [remoteEnabled]);
  const copying = useCopiedKey(COPIED_SHOWN_MS);

  // The caller's title and the workspace detail appear in the chooser only; the other views have
  // fixed headings.
  const headings: Record<ShareView, [title: string, description: string]> = {
    chooser: [title || t('shareWorkspace.title'), workspaceDetail.trim() || t('shareWorkspace.chooseMethod')],
    template: [t('shareWorkspace.template'), t('shareWorkspace.templateDesc')],
    'template-public': [t('shareWorkspace.publicTemplate'), t('shareWorkspace.publicTemplateDesc')],
    'template-team': [t('shareWorkspace.teamTemplate'), t('shareWorkspace.teamTemplateDesc')],
    access: [t('shareWorkspace.access'), t('shareWorkspace.accessDesc')],
  };
  const [heading, description] = headings[view];
  // Null in the chooser, which hides the back button and makes Escape close the dialog.
  const parent = PARENTS[view];
  // Takes the last part of a path with either kind of slash. Splitting leaves an empty string
  // after a trailing slash, which findLast(Boolean) skips: 'team/app/' gives 'app'. A name made of
  // slashes alone gives undefined, and no badge is drawn.
  const shortName = name.split(/[\\/]/).findLast(Boolean);

  // onDismiss closes the dialog from whichever view is open, while Escape first climbs through the
  // parents. From 'template-team' it takes three presses: to 'template', to 'chooser', and then
  // out.
  return (
    <Dialog
      width={520}
      maskCloses={false}
      onDismiss={onClose}
      onEscape={() => (parent ? setView(parent) : onClose())}
      closeLabel={t('shareWorkspace.close')}
      title={
        <span className="flex items-start gap-2 pr-8">
          {parent && (
            <IconButton size={24} title={t('shareWorkspace.back')} onClick={() => setView(parent)}>
              <ArrowLeft />
            </IconButton>
          )}
          <span className="min-w-0">
            <span className="flex items-center gap-2">
              {heading}
              {view === 'chooser' && shortName && <Badge tone="neutral">{shortName}</Badge>}
            </span>
            <span className="block font-normal text-ink-3 text-row wrap-anywhere">{description}</span>
          </span>
        </span>
      }
    >
      <div className="-mr-4 mt-3 max-h-[65vh] overflow-y-auto pr-4">
        {view === 'chooser' && (
          <div className="space-y-3">
            <ShareOptionCard
              title={t('shareWorkspace.template')}
              description={t('shareWorkspace.templateDesc')}
              icon={<LayoutTemplate />}
              onClick={() => setView('template')}
            />
            <ShareOptionCard
              title={t('shareWorkspace.access')}
              description={t('shareWorkspace.accessDesc')}
              icon={<KeyRound />}
              onClick={() => setView('access')}
            />
          </div>
        )}
        {view === 'access' && (
          <ShareAccessPanel
            fields={fields}
            remoteAccess={remoteAccess}
            pendingRemoteAccess={pendingRemoteAccess}
            onPendingRemoteAccess={setPendingRemoteAccess}
            note={note}
            onOpenBots={onOpenBots}
            copying={copying}
          />
        )}
        {view !== 'chooser' && view !== 'access' && (
          <ShareTemplatePanel
            view={view}
            onView={setView}
            publishing={publishing}
            templateName={templateName}
            defaultTemplateName={defaultTemplateName}
            onTemplateName={setTemplateName}
            copying={copying}
          />
        )}
      </div>
    </Dialog>
  );
}
