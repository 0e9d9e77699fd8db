/*
 * Builds a complete artifact for tests from a path and chosen fields; the defaults have the
 * weakest source and no content.
 */
import type { DerivedArtifact } from '../session-artifact.ts';

export function testArtifact(path: string, fields: Partial<DerivedArtifact> = {}): DerivedArtifact {
  return {
    path,
    kind: 'other',
    delivery: false,
    primary: false,
    source: 'file-change-fallback',
    mime: '',
    size: 0,
    content: '',
    truncated: false,
    contentAvailable: false,
    additions: 0,
    deletions: 0,
    roundNumber: 1,
    ...fields,
  };
}
