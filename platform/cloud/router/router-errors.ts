/**
 * The program chooses the error card and whether to try again from these words, and it would also read a status
 * in any longer number: no message may hold ids, addresses or ports.
 */
const ERRORS = {
  'invalid api key': { status: 401, type: 'authentication_error' },
  'insufficient balance': { status: 402, type: 'billing_error' },
  'model not found': { status: 404, type: 'invalid_request_error' },
  'maximum context length': { status: 400, type: 'invalid_request_error', ending: ' of this model exceeded' },
  'invalid request': { status: 400, type: 'invalid_request_error', ending: ': this is no chat completion' },
  'rate limit': { status: 429, type: 'rate_limit_error', ending: ' reached, please slow down' },
  'upstream unavailable': { status: 502, type: 'upstream_error' },
};

export type RouterError = keyof typeof ERRORS;

export function isRouterError(words: unknown): words is RouterError {
  return typeof words === 'string' && Object.hasOwn(ERRORS, words);
}

export function routerError(words: RouterError): Response {
  const { status, type, ending } = { ending: '', ...ERRORS[words] };
  return Response.json({ error: { message: words + ending, type, code: words.replaceAll(' ', '_') } }, { status });
}
