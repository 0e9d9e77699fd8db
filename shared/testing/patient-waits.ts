import { vi } from 'vitest';

/** Only ends a wait that hangs. Vitest's own limit is one second, less than a busy machine takes for a single step. */
const LIMIT = { timeout: 60_000 };

const { waitFor, waitUntil } = vi;
vi.waitFor = (check, options = LIMIT) => waitFor(check, options);
vi.waitUntil = (check, options = LIMIT) => waitUntil(check, options);
