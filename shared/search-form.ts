/**
 * The form in which searches compare texts: in lower case, and with each accented letter as one character. Names of files
 * from a Mac often have two.
 */
export function searchForm(text: string): string {
  return text.normalize().toLowerCase();
}
