let gotoPending = false;

/** Makes the MCP tab open at its pending entries the next time it is shown. */
export function markGotoPendingMcp(): void {
  gotoPending = true;
}

/** Reads the flag and clears it. */
export function takeGotoPendingMcp(): boolean {
  const marked = gotoPending;
  gotoPending = false;
  return marked;
}
