/** Names a selection. Work that began under one key drops its result when the key has changed meanwhile. */
export function selectionKey(selection: { selectedWsId: string; selectedSessionId: string | null }): string {
  return `${selection.selectedWsId}::${selection.selectedSessionId ?? ''}`;
}
