/** Prints a failure that has no caller to receive it. */
export function reportFailure(what: string, error: unknown): void {
  console.error(`${what}: ${error instanceof Error ? error.message : error}`);
}
