import { fieldsOf, isRecord } from '@velmor/shared/is-record';

const LONGEST_PAYLOAD_BYTES = 16_384;

/** The events of a streamed answer. There are many a second, and they are useless once the answer is complete. */
export const highFrequencyEventTypes: readonly string[] = [
  'session.updated',
  'session.delta',
  'message.updated',
  'message.part.updated',
  'message.part.delta',
];

/** Returns the part of an event's payload to store: all of it, or a summary. */
export function limitEventPayload(eventType: string, payload: Record<string, unknown>): Record<string, unknown> {
  if (highFrequencyEventTypes.includes(eventType)) return { summarized: true, ...summaryOf(eventType, payload) };
  let text: string;
  try {
    text = JSON.stringify(payload);
  } catch {
    return { truncated: true, reason: 'non_serializable_payload' };
  }
  const originalBytes = Buffer.byteLength(text);
  if (originalBytes <= LONGEST_PAYLOAD_BYTES) return payload;
  return { truncated: true, originalBytes, ...summaryOf(eventType, payload) };
}

/** Earlier versions stored longer payloads, which are not sent to the pages. */
export function readEventPayload(text: string): Record<string, unknown> {
  if (text.length > LONGEST_PAYLOAD_BYTES) return { truncated: true, originalBytes: text.length };
  try {
    return fieldsOf(JSON.parse(text));
  } catch {
    return {};
  }
}

function summaryOf(eventType: string, payload: Record<string, unknown>) {
  const { sessionID, sessionId, directory, status, error } = fieldsOf(payload.properties);
  return {
    eventType,
    type: typeof payload.type === 'string' ? payload.type : eventType,
    properties: {
      sessionID: sessionID || sessionId,
      directory,
      status: isRecord(status) ? status : undefined,
      error: isRecord(error) ? error : undefined,
    },
  };
}
