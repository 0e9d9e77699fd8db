import { pathCompareKey, resolveArtifactPath } from './artifact-paths.ts';
import { comparePresentationIndex, type DerivedArtifact } from './session-artifact.ts';

const MAX_CHECKED_PATHS = 200;
const PARALLEL_CHECKS = 8;

/** Keeps the artifacts whose file exists. The newest are checked first, and those beyond the limit are dropped. */
export async function filterExistingArtifacts(
  artifacts: readonly DerivedArtifact[],
  root: string,
  exists: (absolutePath: string) => Promise<boolean>,
): Promise<DerivedArtifact[]> {
  const resolved = artifacts.flatMap((artifact) => {
    const path = resolveArtifactPath(artifact.path, root, artifact.source === 'present-files');
    return path ? { artifact, path, key: pathCompareKey(path) } : [];
  });
  const newestFirst = resolved.toSorted(
    ({ artifact: a }, { artifact: b }) => b.roundNumber - a.roundNumber || comparePresentationIndex(a, b),
  );
  const distinct = new Map(newestFirst.map(({ key, path }) => [key, path]));

  // The workers share this one iterator, so each path is taken once.
  const unchecked = [...distinct].slice(0, MAX_CHECKED_PATHS).values();
  const found = new Set<string>();
  const work = async () => {
    for (const [key, path] of unchecked) if (await exists(path).catch(() => false)) found.add(key);
  };
  await Promise.all(Array.from({ length: PARALLEL_CHECKS }, work));
  return resolved.filter(({ key }) => found.has(key)).map(({ artifact }) => artifact);
}
