/** Options of a navigation to the start page that begins a new conversation: its first question is typed right away. */
export const BEGIN_CHAT = { flushSync: true, state: { beginsChat: true } };

export function beginsChat(state: Partial<typeof BEGIN_CHAT.state> | null): boolean {
  return state?.beginsChat === true;
}
