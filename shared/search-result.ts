/** A web page that an answer of the cloud chat cites. The cloud may leave out any field. */
export interface SearchResult {
  /** The citation number. */
  id?: number;
  url?: string;
  /** The page's title. */
  name?: string;
  snippet?: string;
  siteName?: string;
  /** The address of a picture. */
  siteIcon?: string;
  display_url?: string;
}
