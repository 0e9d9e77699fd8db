/*
 * Turns the files named in a session's messages into a list of artifacts that exist on disk.
 * Deriving only returns a list; the caller writes it to the shared artifact store in a separate
 * step, so it can still discard a result that came too late. Files the user created are already in
 * the store and are only taken out there. Both ways share one check that asks the host about each
 * path.
 */
import { fileOpsClient } from '../../../../shell/host/file-ops-client.ts';
import { SILENT } from '../../../../shell/host/page-bridge.ts';
import { fileChangeArtifacts, presentedArtifacts } from '../../artifacts/artifact-derivation.ts';
import { artifactStore } from '../../artifacts/artifact-store.ts';
import { filterExistingArtifacts } from '../../artifacts/existing-artifacts.ts';
import { withPresentPath } from '../../artifacts/renamed-artifacts.ts';
import type { DerivedArtifact } from '../../artifacts/session-artifact.ts';
import { isRunningStatus, type SessionMessage, type SessionStatus } from '../message-model.ts';
import { lastUserIndex } from '../messages/message-operations.ts';

/** A turn that is still in progress yields no artifacts. */
export function turnMessagesForArtifacts(messages: readonly SessionMessage[], status: SessionStatus) {
  // Earlier turns stay listed during a run. With no user message the index is raised to 0, as a
  // slice ending at -1 would keep all but the last message.
  return isRunningStatus(status) ? messages.slice(0, Math.max(0, lastUserIndex(messages))) : messages;
}

export function deriveSessionArtifacts(messages: readonly SessionMessage[], root: string): Promise<DerivedArtifact[]> {
  const derived = [...presentedArtifacts(messages, 0, root), ...fileChangeArtifacts(messages, 0, root)];
  return filterFileArtifacts(derived.map(withPresentPath), root);
}

export function upsertRoundArtifacts(sessionId: string, artifacts: readonly DerivedArtifact[]): void {
  const rounds = [...new Set(artifacts.map(({ roundNumber }) => roundNumber))].sort((a, b) => a - b);
  for (const round of rounds) {
    const ofRound = artifacts.filter(({ roundNumber }) => roundNumber === round);
    artifactStore.upsert(sessionId, ofRound, round);
  }
}

/** What the user created stays listed for as long as its file exists. */
export async function dropMissingUserArtifacts(sessionId: string, root: string): Promise<void> {
  // Without a root the check below returns an empty list, and every file the user created would be
  // removed as missing.
  if (!root) return;
  const created = artifactStore.getBySession(sessionId).filter(({ source }) => source === 'user-created');
  const existing = await filterFileArtifacts(created, root);
  for (const artifact of created) {
    // Compared by reference, so the check has to hand back the same objects it was given.
    if (!existing.includes(artifact)) artifactStore.removeByPath(sessionId, artifact.path);
  }
}

async function filterFileArtifacts(artifacts: DerivedArtifact[], root: string): Promise<DerivedArtifact[]> {
  if (!root) return [];
  return filterExistingArtifacts(artifacts, root, async (path) => {
    const { code, data } = await fileOpsClient.info(path, SILENT);
    // A folder or a failed lookup counts as missing.
    return code === 0 && data?.isFile === true;
  });
}
