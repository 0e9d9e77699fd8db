import type { ActionResult } from '@velmor/shared/action-message';

/** Returns the data of the host's answer. Throws an error with the host's message when it refuses. */
export function dataOf<Data>({ code, data, msg }: ActionResult<Data>): NonNullable<Data> {
  if (code !== 0 || data === null || data === undefined) throw new Error(msg);
  return data;
}
