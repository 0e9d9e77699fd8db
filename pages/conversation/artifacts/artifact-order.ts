import { normalizeArtifactPath } from '../../session/model/artifacts/artifact-paths.ts';
import { compareStoredArtifacts } from '../../session/model/artifacts/artifact-store.ts';
import { comparePresentationIndex, type SessionArtifact } from '../../session/model/artifacts/session-artifact.ts';

type Artifacts = readonly SessionArtifact[];

/** The store's display order. Files that arrived together keep the order of their presentation. */
function compareArtifacts(a: SessionArtifact, b: SessionArtifact): number {
  return compareStoredArtifacts(a, b) || comparePresentationIndex(a, b);
}

/** The latest artifact of each file, in display order. */
export function latestPerFile(list: Artifacts): SessionArtifact[] {
  const byPath = new Map<string, SessionArtifact>();
  for (const artifact of list) {
    const path = normalizeArtifactPath(artifact.path) || artifact.path;
    const held = byPath.get(path);
    if (!held || artifact.updatedAt >= held.updatedAt) byPath.set(path, { ...artifact, path });
  }
  return [...byPath.values()].sort(compareStoredArtifacts);
}

function isDeliveredArtifact({ source, delivery }: SessionArtifact): boolean {
  return delivery && (source === 'present-files' || source === 'user-created');
}

export function deliveredArtifacts(list: Artifacts): SessionArtifact[] {
  return list.filter(isDeliveredArtifact).sort(compareArtifacts);
}

/** The files that the agent changed without presenting them. */
export function fallbackArtifacts(list: Artifacts): SessionArtifact[] {
  return list.filter(({ source }) => source === 'file-change-fallback').sort(compareArtifacts);
}

/** The artifacts that the side panel lists. */
export function panelArtifacts(list: Artifacts): SessionArtifact[] {
  const delivered = deliveredArtifacts(list);
  return delivered.length > 0 ? delivered : fallbackArtifacts(list);
}

/** The main result of the newest round. */
export function primaryArtifact(list: Artifacts): SessionArtifact | undefined {
  const delivered = deliveredArtifacts(list);
  const newest = delivered.filter(({ roundNumber }) => roundNumber === delivered[0]?.roundNumber);
  return newest.find((each) => each.presentationIndex === 0) ?? newest.find((each) => each.primary) ?? newest[0];
}
