import type { ChatItem, ParsedEntry } from '@velmor/shared/actions/cloud-chat';

export const emptyChatItem: ChatItem = {
  itemId: 0,
  question: '',
  answer: '',
  conversationType: 0,
  questionType: 0,
  model: '',
  search: 0,
  answerExtendList: [],
  conversationId: 0,
  createTime: '',
  flag: 0,
  generalOutline: '',
  searchResult: '',
  searchResultList: [],
  status: 0,
};

type Entries = readonly ParsedEntry[];

/** Merges the loaded messages with those of this window that the cloud does not have. */
export function mergeParsedEntries(held: Entries, loaded: Entries): ParsedEntry[] {
  const merged = loaded.map((entry) => {
    const own = held.find((each) => isSame(each, entry));
    return own && !textOf(entry) && textOf(own) ? own : entry;
  });
  const isLacking = (entry: ParsedEntry) => !loaded.some((each) => isSame(each, entry));
  // A load contains only the newest questions. Known messages before the first of them are older.
  const overlap = held.findIndex((entry) => !isLacking(entry));
  return [...held.slice(0, Math.max(overlap, 0)), ...merged, ...held.slice(Math.max(overlap, 0)).filter(isLacking)];
}

/** Inserts an answer behind its question, because the user may have asked the next one before the answer arrived. */
export function appendParsedEntry(entries: Entries, entry: ParsedEntry): ParsedEntry[] {
  if (entries.some((each) => isSame(each, entry))) return [...entries];
  const question = entries.findIndex(({ itemId, role }) => itemId === entry.itemId && role === 'user');
  return question < 0 ? [...entries, entry] : entries.toSpliced(question + 1, 0, entry);
}

const isSame = (a: ParsedEntry, b: ParsedEntry) => a.itemId === b.itemId && a.role === b.role;
const textOf = ({ list }: ParsedEntry) => list[0]?.content?.trim() ?? '';
