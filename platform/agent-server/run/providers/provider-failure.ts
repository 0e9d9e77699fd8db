import { fieldsOf } from '@velmor/shared/is-record';
import * as z from 'zod';
import { jsonOf } from '../../json-text.ts';
import { cutEnd } from '../cut-text.ts';
import { RunFailure } from '../run-failure.ts';

const MAX_BODY_CHARACTERS = 4000;
const MAX_MESSAGE_CHARACTERS = 1000;

/** How the common providers say that a request does not fit. */
const OVERFLOW = [
  /context[ _-]?(length|window|size|limit)|maximum context/i,
  /(prompt|input|request)( is)? too (long|large)|(prompt|input) (length )?exceeds/i,
  /exceeds the maximum number of tokens|maximum prompt length|exceeded model token limit/i,
  /range of input length|reduce the length of the messages|exceeds? max message tokens|token count.{0,40}exceeds/i,
  /(上下文|输入|prompt).{0,12}(超长|过长|超过|超出)/i,
];

/** An error in the middle of a stream has no status, but the pages need one to decide whether to retry. */
const STATUS_OF_TYPE = new Map([
  ['authentication_error', 401],
  ['rate_limit_error', 429],
  ['api_error', 500],
  ['server_error', 500],
  ['overloaded_error', 503],
]);

const Detail = z.object({ message: z.string(), type: z.unknown().optional(), code: z.unknown().optional() });

/** The fields in which providers put their error messages. */
const Report = z.union([
  z.object({ error: Detail }).transform(({ error }) => error),
  z.object({ error: z.string() }).transform(({ error }): z.infer<typeof Detail> => ({ message: error })),
  Detail,
]);

/** A provider's refusal with its own message. `status` is that of the HTTP response, if it was one. */
export function providerFailure(body: string, status?: number): RunFailure {
  const report = Report.safeParse(jsonOf(body)).data;
  const message = report?.message || body.trim() || `The provider answered with status ${status}`;
  const named =
    STATUS_OF_TYPE.get(String(report?.type)) ?? (typeof report?.code === 'number' ? report.code : undefined);
  // 529 is one provider's own word for "busy".
  const statusCode = status === 529 ? 503 : (status ?? named);
  return new RunFailure(nameOf(statusCode, body), cutEnd(message, MAX_MESSAGE_CHARACTERS), {
    statusCode,
    responseBody: cutEnd(body, MAX_BODY_CHARACTERS),
  });
}

/** For what is neither an answer nor an error: a login page, or the other protocol. */
export function unreadableAnswer(body: string): RunFailure {
  if (Report.safeParse(jsonOf(body)).success) return providerFailure(body);
  return new RunFailure('APIError', "The provider's answer is not readable; check its address and protocol", {
    responseBody: cutEnd(body, MAX_BODY_CHARACTERS),
  });
}

/** Reads one event of a stream into its record. */
export function eventOf<Shape extends z.ZodType>(data: string, shape: Shape): z.infer<Shape> {
  const json = jsonOf(data);
  if (fieldsOf(json).error) throw providerFailure(data);
  const event = shape.safeParse(json);
  if (!event.success) throw unreadableAnswer(data);
  return event.data;
}

function nameOf(status: number | undefined, body: string): RunFailure['name'] {
  if (status === 401 || status === 403) return 'ProviderAuthError';
  return status === 413 || (status !== 429 && OVERFLOW.some((wording) => wording.test(body)))
    ? 'ContextOverflowError'
    : 'APIError';
}
