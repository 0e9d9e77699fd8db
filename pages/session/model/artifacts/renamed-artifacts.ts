import { normalizeArtifactPath } from './artifact-paths.ts';
import type { DerivedArtifact } from './session-artifact.ts';

/**
 * The present path of each renamed artifact, by its message and the path in that. Messages keep the old path, which
 * another file may have in a later one. In memory only.
 */
const presentPaths = new Map<string, Map<string, string>>();

export function rememberRename(messageID: string, path: string, newPath: string): void {
  const ofMessage = presentPaths.get(messageID) ?? new Map<string, string>();
  const [pathInMessage] = [...ofMessage].find(([, present]) => present === path) ?? [path];
  presentPaths.set(messageID, ofMessage.set(pathInMessage, newPath));
}

export function withPresentPath(artifact: DerivedArtifact): DerivedArtifact {
  const path = presentPaths.get(artifact.messageID ?? '')?.get(normalizeArtifactPath(artifact.path));
  return path ? { ...artifact, path } : artifact;
}
