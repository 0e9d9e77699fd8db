import type { RefusalReason } from './refusal-reason.ts';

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
  /** Why the request was refused. The pages say it in the user's language, in place of `msg`. */
  reason?: RefusalReason;
  /** The page shows no toast for this failure: the view that asked explains it itself. */
  noError?: boolean;
}
