import { percentDecoded } from '@velmor/shared/percent-decoding';
import { isAbsolutePath, resolveAgainstBase } from '../../shell/base/local-paths.ts';

/** A single letter before the colon is a drive. */
const SCHEME_OR_HOST = /^(?:[a-z][a-z\d+.-]+:|\/\/)/i;
/** As in "a.ts:10", which looks like a scheme. */
const FILE_AND_LINE = /^[^:/]+\.[^:/]+:\d/;
const SAME_FOLDER = /[\\/]\.(?=[\\/]|$)/g;
const FOLDER_AND_BACK = /[\\/](?!\.\.[\\/])[^\\/]+[\\/]\.\.(?=[\\/]|$)/;

const OPENABLE = /^(?:#|https?:|mailto:|file:)/i;

/** Whether a click on a link with this address leads anywhere. The system opens no other schemes for a model. */
export function isOpenableAddress(address: string, workingDir: string): boolean {
  return OPENABLE.test(address) || localPathOf(address, workingDir) !== null;
}

/** The absolute path of a link's or picture's address that has no scheme. "#" and "?" are part of the name. */
export function localPathOf(address: string, workingDir: string): string | null {
  if (SCHEME_OR_HOST.test(address) && !FILE_AND_LINE.test(address)) return null;
  const path = withoutDots(resolveAgainstBase(percentDecoded(address) ?? address, workingDir));
  return isAbsolutePath(path) ? path : null;
}

/** The open page of a board is found by its path, so each file must have only one. */
function withoutDots(path: string): string {
  let short = path.replace(SAME_FOLDER, '');
  while (FOLDER_AND_BACK.test(short)) short = short.replace(FOLDER_AND_BACK, '');
  return short;
}
