/**
 * Waits for the work unless the signal is or gets aborted first. The work itself goes on.
 * @param onAbort Stops what can be stopped, and gives the error to fail with.
 */
export function raceWithAbort<Result>(
  work: Promise<Result>,
  signal: AbortSignal | undefined,
  onAbort: () => Error,
): Promise<Result> {
  if (!signal) return work;
  return new Promise((resolve, reject) => {
    const abort = () => reject(onAbort());
    if (signal.aborted) abort();
    else signal.addEventListener('abort', abort, { once: true });
    work.finally(() => signal.removeEventListener('abort', abort)).then(resolve, reject);
  });
}
