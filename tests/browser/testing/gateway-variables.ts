import { readFileSync } from 'node:fs';
import type { TestHome } from '../../testing/test-home.ts';

/** The variables that the host has given to its agent server. */
export function gatewayVariablesOf(home: TestHome): Record<string, string> {
  const variables = readFileSync(`/proc/${home.recordedServer()}/environ`, 'utf8').split('\0');
  return Object.fromEntries(
    variables.filter((each) => each.startsWith('VELMOR_BROWSER_')).map((each) => each.split('=')),
  );
}
