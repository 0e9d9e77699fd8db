/** @public The id while an entry has it. The side panel checks its active page with this after a page was closed. */
export function listedIdOrNull(entries: readonly { id: string }[], id: string | null | undefined): string | null {
  return entries.find((entry) => entry.id === id)?.id ?? null;
}
