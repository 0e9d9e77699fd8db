import { createContext, use, useState } from 'react';

export interface MessageSearch {
  query: string;
  /** Where the current hit begins in the text of its part. */
  activeOffset: number;
  activeMessageId?: string | null;
  activePartId?: string | null;
}

/** The search in the shown conversation. */
export const MessageSearchContext = createContext<MessageSearch>({ query: '', activeOffset: -1 });

export function useMessageSearch(): MessageSearch {
  return use(MessageSearchContext);
}

/** Calls `open` when the current hit moves into one of the parts. The user can close it again. */
export function useOpenForHit(partIds: readonly string[], open: () => void): void {
  const search = useMessageSearch();
  const [handled, setHandled] = useState<MessageSearch>();
  if (search === handled || !search.activePartId || !partIds.includes(search.activePartId)) return;
  setHandled(search);
  open();
}
