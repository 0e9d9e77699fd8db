import type { ReplyOf } from '@velmor/shared/actions/action';
import type { BrowserTabActions } from '@velmor/shared/actions/browser';
import { callHost, SILENT } from '../../../shell/host/page-bridge.ts';
import { rendererLogger } from '../../../shell/host/page-logger.ts';

/** A browser action that the user did not start: no toast for a refusal, and null for a request that failed. */
export async function callQuietly<Name extends keyof BrowserTabActions>(
  action: Name,
  params: BrowserTabActions[Name]['params'],
): Promise<ReplyOf<BrowserTabActions[Name]> | null> {
  // The compiler cannot pair a generic name with its parameters; the signature above does.
  const call = callHost as (action: Name, params: unknown, options: typeof SILENT) => Promise<never>;
  try {
    return await call(action, params, SILENT);
  } catch (error) {
    rendererLogger.warn(`[BrowserSurface] ${action} failed`, error);
    return null;
  }
}
