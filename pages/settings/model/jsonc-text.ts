import { fieldsOf, isRecord } from '@velmor/shared/is-record';
import { withoutComments } from '@velmor/shared/strip-json-comments';
import { messageOf } from '../../shell/base/error-message.ts';
import { i18n } from '../../shell/base/translation.ts';

/** The editor's text for whatever form a server gives a configuration file. */
export function toPrettyJson(value: unknown): string {
  if (typeof value === 'string') return jsoncToPrettyJson(value);
  if (typeof value !== 'object' || value === null) return '';
  const { content } = fieldsOf(value);
  return typeof content === 'string' ? jsoncToPrettyJson(content) : JSON.stringify(value, null, 2);
}

/** Formatted JSON without comments. A text of which `jsonErrorOf` still complains then is returned unchanged. */
function jsoncToPrettyJson(text: string): string {
  try {
    const json = withoutComments(text);
    const value = JSON.parse(json);
    return repeatedKeyIn(json) === undefined ? JSON.stringify(value, null, 2) : text;
  } catch {
    return text;
  }
}

/** Why a text is not strict JSON, or what would be lost when it is read. A blank text has no error. */
export function jsonErrorOf(text: string): string | null {
  if (text.trim() === '') return null;
  try {
    JSON.parse(text);
    const key = repeatedKeyIn(text);
    return key === undefined ? null : i18n.t('halden.config.repeatedKey', { key });
  } catch (error) {
    return messageOf(error);
  }
}

/** A key that stands twice in the same object of a valid text. Only its last value would count. */
function repeatedKeyIn(text: string): string | undefined {
  let count = 0;
  // With a number in front, all keys are different.
  const numbered = text.replace(/"((?:[^"\\]|\\.)*"\s*:)|"(?:[^"\\]|\\.)*"/g, (whole, key) =>
    key === undefined ? whole : `"${count++} ${key}`,
  );
  let repeated: string | undefined;
  JSON.parse(numbered, (_, value) => {
    if (!isRecord(value)) return value;
    const keys = Object.keys(value).map((key) => key.replace(/^\d+ /, ''));
    repeated ??= keys.find((key, index) => keys.indexOf(key) !== index);
    return value;
  });
  return repeated;
}
