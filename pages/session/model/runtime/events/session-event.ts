import { fieldsOf } from '@velmor/shared/is-record';

/** An event as the host passes it on, unchecked. */
export interface SessionEvent {
  type: string;
  properties: EventProperties;
}

export type EventProperties = Record<string, unknown>;

export function sessionIdOf({ sessionID, info, part }: EventProperties): string | undefined {
  return firstText(sessionID, fieldsOf(info).sessionID, fieldsOf(part).sessionID);
}

/** The first of the values that is a text and not empty. */
export function firstText(...values: unknown[]): string | undefined {
  return values.find((value): value is string => typeof value === 'string' && value !== '');
}
