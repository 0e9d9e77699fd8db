import type { Engine } from './http/server-parts.ts';
import { Refusal } from './refusal.ts';

export function createEngine(_needs: object): Engine {
  throw new Refusal('not_implemented', 'This agent server cannot run the agent yet');
}
