/** What travels between a page and the host, in either direction. */
export interface ActionMessage<Params = unknown> {
  action: string;
  params?: Params;
}

/** The host's answer to a request: `code` 0 is success, any other says in `msg` why it failed. */
export interface ActionResult<Data = unknown> {
  code: number;
  data: Data | null;
  msg: string;
  /** The page shows no toast for this failure: the view that asked explains it itself. */
  noError?: boolean;
}
