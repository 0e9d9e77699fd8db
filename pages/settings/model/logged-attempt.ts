import { rendererLogger } from '../../shell/host/page-logger.ts';

/** The answer of a request, or undefined after an exception, which is logged behind `prefix`. */
export function loggedAttempt<Answer>(prefix: string, request: Promise<Answer>): Promise<Answer | undefined> {
  return request.catch((error: unknown) => {
    rendererLogger.error(prefix, error);
    return undefined;
  });
}
