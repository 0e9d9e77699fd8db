/** For the log: an address, or a text with addresses, without the names and passwords in them. */
export function withoutLogins(text: string): string {
  return text.replace(/(:\/\/)[^\s/?#]*@/g, '$1');
}
