import { fieldsOf } from '@velmor/shared/is-record';
import { withoutComments } from '@velmor/shared/strip-json-comments';
import { messageOf } from '../../shell/base/error-message.ts';

/** The editor's text for whatever form a server gives a configuration file. */
export function toPrettyJson(value: unknown): string {
  if (typeof value === 'string') return jsoncToPrettyJson(value);
  if (typeof value !== 'object' || value === null) return '';
  const { content } = fieldsOf(value);
  return typeof content === 'string' ? jsoncToPrettyJson(content) : JSON.stringify(value, null, 2);
}

/** Formatted JSON without comments. A text that is still invalid without them is returned unchanged. */
function jsoncToPrettyJson(text: string): string {
  try {
    return JSON.stringify(JSON.parse(withoutComments(text)), null, 2);
  } catch {
    return text;
  }
}

/** Why a text is not strict JSON. A blank text has no error. */
export function jsonErrorOf(text: string): string | null {
  if (text.trim() === '') return null;
  try {
    JSON.parse(text);
    return null;
  } catch (error) {
    return messageOf(error);
  }
}
