import { vi } from 'vitest';
import { WAIT_LIMIT_MS } from './until.ts';

/** Vitest's own limit is one second, less than a busy machine takes for a single step. */
const LIMIT = { timeout: WAIT_LIMIT_MS };

const { waitFor, waitUntil } = vi;
vi.waitFor = (check, options = LIMIT) => waitFor(check, options);
vi.waitUntil = (check, options = LIMIT) => waitUntil(check, options);
