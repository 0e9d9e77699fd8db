/** Identifies a selection. Work that started under one key drops its result if the key has changed. */
export function selectionKey(selection: { selectedWsId: string; selectedSessionId: string | null }): string {
  return `${selection.selectedWsId}::${selection.selectedSessionId ?? ''}`;
}
