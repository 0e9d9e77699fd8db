/**
 * Writes byte counts in steps of 1024.
 */
const UNITS = ['B', 'KB', 'MB', 'GB'];

/** 1536 gives "1.5 KB". */
export function formatByteSize(bytes?: number): string {
  if (!bytes) return '0 B';
  // 1536 gives 1, so KB. 1024 ** 4 gives 4, capped at 3 for GB.
  const exponent = Math.min(Math.max(Math.floor(Math.log2(bytes) / 10), 0), UNITS.length - 1);
  return `${Number((bytes / 1024 ** exponent).toFixed(2))} ${UNITS[exponent]}`;
}
