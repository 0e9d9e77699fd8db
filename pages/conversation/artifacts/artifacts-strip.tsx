/*
 * Shows what a turn produced. MessageArtifactsStrip reads the artifacts stored for its messages
 * and parts, then draws a card for the primary one, a bare link if files were only changed, or
 * nothing. TurnArtifactsCard draws a similar card for presented files without a message. The
 * functions of artifact-order choose and count for both, and OpenLocally adds the application menu
 * to a message's card.
 */
import { ChevronRight } from 'lucide-react';
import { useStore } from 'zustand';
import { useShallow } from 'zustand/react/shallow';
import { artifactStore } from '../../session/model/artifacts/artifact-store.ts';
import type { SessionArtifact } from '../../session/model/artifacts/session-artifact.ts';
import type { MessagePart } from '../../session/model/runtime/message-model.ts';
import { resolveAgainstBase } from '../../shell/base/local-paths.ts';
import { useHalden } from '../../shell/state/halden-context.ts';
import { ArtifactCard, ViewAllArtifacts } from './artifact-card.tsx';
import { deliveredArtifacts, fallbackArtifacts, latestPerFile, primaryArtifact } from './artifact-order.ts';
import { OpenWithMenuForPath } from './open-with-menu.tsx';
import { useSessionArtifacts } from './use-session-artifacts.ts';

interface MessageArtifactsStripProps {
  messageID: string | readonly string[];
  parts: readonly MessagePart[];
}

/** What the messages delivered, or a link to the files that they changed. */
export function MessageArtifactsStrip({ messageID, parts }: MessageArtifactsStripProps) {
  // A single id and a list are brought to one form: 'm1' and ['m1'] both give ['m1'].
  const messageIds = [messageID].flat();
  const partIds = parts.map(({ id }) => id);
  const sessionId = useHalden(({ selectedSessionId }) => selectedSessionId) ?? '';
  // Every finished turn has a strip, so each one renders only when its own artifacts change.
  const own = useStore(
    artifactStore,
    useShallow(() => artifactStore.getByMessage(sessionId, messageIds, partIds)),
  );

  const mark = { 'data-message-artifacts': messageIds.join(',') };
  const primary = primaryArtifact(own);
  if (!primary) {
    // Reached only when nothing was delivered. Files are counted, not changes: two changes to one
    // file count as 1.
    const count = latestPerFile(fallbackArtifacts(own)).length;
    if (count === 0) return null;
    return (
      <ViewAllArtifacts
        {...mark}
        data-artifact-source="file-change-fallback"
        count={count}
        className="h-9.5 w-full gap-2 rounded-8 border border-line px-3 text-ink-1 hover:bg-hover"
      />
    );
  }

  // A file presented twice counts once, so the link below appears only if there is a file besides
  // the one on the card.
  const count = latestPerFile(deliveredArtifacts(own)).length;
  return (
    <div className="flex flex-col gap-1.5">
      <ArtifactCard {...mark} artifact={primary}>
        {primary.kind !== 'board' && <OpenLocally artifact={primary} />}
      </ArtifactCard>
      {count > 1 && <ViewAllArtifacts count={count} />}
    </div>
  );
}

/** The delivered files that belong to no message. The list shows them under its last turn. */
export function TurnArtifactsCard({ show }: { show: boolean }) {
  // While the card is hidden the selector gives null, so a switch of session alone doesn't render
  // it again.
  const sessionId = useHalden(({ selectedSessionId }) => (show ? selectedSessionId : null));
  const { artifacts } = useSessionArtifacts(sessionId);
  // The list holds just the latest artifact of each file, so a file drops out if its latest one
  // has a message, even when an earlier one had none. User-created files are left out as well,
  // although deliveredArtifacts would accept them.
  const unplaced = artifacts.filter((each) => each.source === 'present-files' && each.delivery && !each.messageID);
  const primary = primaryArtifact(unplaced);
  if (!primary) return null;
  return (
    <div className="flex flex-col gap-1.5">
      <ArtifactCard artifact={primary}>
        <ChevronRight size={14} className="shrink-0 text-ink-3" />
      </ArtifactCard>
      {unplaced.length > 1 && <ViewAllArtifacts count={unplaced.length} />}
    </div>
  );
}

function OpenLocally({ artifact }: { artifact: SessionArtifact }) {
  const workspace = useHalden(({ workspaces, selectedWsId }) => workspaces.find(({ id }) => id === selectedWsId));
  if (workspace?.workspaceType !== 'local') return null;
  // A relative path is resolved against the workspace's folder first, because OpenWithMenuForPath
  // draws nothing for a path that isn't absolute.
  return <OpenWithMenuForPath path={resolveAgainstBase(artifact.path, workspace.path)} />;
}
