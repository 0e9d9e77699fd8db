/** Sources come from the web. For any other scheme the system would start whichever program claims it. */
export function isWebAddress(url: string): boolean {
  return /^https?:\/\//i.test(url);
}
