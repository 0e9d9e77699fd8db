/** Shared by every client of the page: a client is replaced whenever the server restarts. */
export const requestCounters = {
  /** JSON requests between their start and their response or failure. */
  restInFlightCount: 0,
  /** Event streams that were opened and not yet closed. */
  openStreamCount: 0,
};

// For the developer tools' console.
Object.assign(globalThis, {
  __hdDiag: { inflight: () => requestCounters.restInFlightCount, sse: () => requestCounters.openStreamCount },
});
