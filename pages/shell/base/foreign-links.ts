const OPENABLE = /^(?:https?:\/\/|mailto:|\/(?![/\\]))/i;

/**
 * Whether a link may go to the system: a web address, a mail address, or the path of a page of the maker's own site.
 * Links come from models and web pages, and for any other scheme the system would start whichever program claims it.
 */
export function isOpenableLink(url: string): boolean {
  return OPENABLE.test(url);
}
