/** Resolves when the work has ended or the limit is reached, whichever comes first. The work itself continues. */
export async function atMost(ms: number, work: Promise<unknown>): Promise<void> {
  let timer: NodeJS.Timeout | undefined;
  const timeUp = new Promise((resolve) => {
    timer = setTimeout(resolve, ms);
  });
  try {
    await Promise.race([work, timeUp]);
  } finally {
    clearTimeout(timer);
  }
}

/**
 * Runs the work with a signal that follows the given one until the work has ended. After an abort it rejects at once
 * with the signal's reason, even if the work continues.
 */
export async function unlessAborted<Result>(
  signal: AbortSignal,
  work: (signal: AbortSignal) => Promise<Result>,
): Promise<Result> {
  signal.throwIfAborted();
  const own = new AbortController();
  const follow = () => own.abort(signal.reason);
  const aborted = new Promise<never>((_, reject) => own.signal.addEventListener('abort', () => reject(signal.reason)));
  signal.addEventListener('abort', follow);
  try {
    return await Promise.race([aborted, work(own.signal)]);
  } finally {
    signal.removeEventListener('abort', follow);
  }
}
