/** The id while an entry has it. */
export function listedIdOrNull(entries: readonly { id: string }[], id: string | null | undefined): string | null {
  return entries.find((entry) => entry.id === id)?.id ?? null;
}
