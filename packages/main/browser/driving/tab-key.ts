/** Names a tab among those of all runtimes. */
export function tabKeyOf(runtimeId: string, tabId: string): string {
  return `${runtimeId}\0${tabId}`;
}

export function isTabOfRuntime(tabKey: string, runtimeId: string): boolean {
  return tabKey.startsWith(tabKeyOf(runtimeId, ''));
}
