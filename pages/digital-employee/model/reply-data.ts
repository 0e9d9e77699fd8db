import type { ActionResult } from '@velmor/shared/action-message';

/** The data of the host's answer. A refusal becomes an error in the host's words. */
export function dataOf<Data>({ code, data, msg }: ActionResult<Data>): NonNullable<Data> {
  if (code !== 0 || data === null || data === undefined) throw new Error(msg);
  return data;
}
