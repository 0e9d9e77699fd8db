import { createContext, use } from 'react';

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
