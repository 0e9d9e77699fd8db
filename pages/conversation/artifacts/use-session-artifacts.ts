import { useMemo } from 'react';
import { useStore } from 'zustand';
import { artifactStore } from '../../session/model/artifacts/artifact-store.ts';
import type { SessionArtifact } from '../../session/model/artifacts/session-artifact.ts';
import { latestPerFile } from './artifact-order.ts';

const NONE: readonly SessionArtifact[] = [];

/** A session's artifacts, one for each file and in display order, and its list by message as it is stored. */
export function useSessionArtifacts(sessionId: string | null | undefined) {
  const stored = useStore(artifactStore, ({ sessions }) => sessions[sessionId ?? ''] ?? NONE);
  const messageArtifacts = useStore(artifactStore, (state) => state.messageArtifacts[sessionId ?? ''] ?? NONE);
  const artifacts = useMemo(() => latestPerFile(stored), [stored]);
  return { artifacts, count: artifacts.length, messageArtifacts };
}
