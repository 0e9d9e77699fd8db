/** Accepts only web pages. For other schemes, the system would start whichever program is registered for them. */
export function isWebAddress(url: string): boolean {
  return /^https?:\/\//i.test(url);
}
