/** A text without the user names, passwords and tokens in its addresses: "https://user:token@host/" → "https://host/". */
export function hideCredentials(text: string): string {
  return text.replace(/\S+/g, (word) => {
    const start = word.indexOf('://') + '://'.length;
    // The last one, because a password may hold "@" and "/".
    const end = word.lastIndexOf('@') + 1;
    return word.includes('://') && end > start ? word.slice(0, start) + word.slice(end) : word;
  });
}
