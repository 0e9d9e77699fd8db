/*
 * Answers the model list and chat completions over HTTP, and turns each refusal into a JSON error
 * with a fixed text from one table. A chat request passes the checks of key, balance and body in
 * that order, and the first that fails decides the answer. A scripted reply then comes first, next
 * the connected model if there is one, and last the built-in reply. Scripted and built-in replies
 * share one way out, which streams or sends a whole answer as the request asks.
 */
import { Hono } from 'hono';
import type { ContentfulStatusCode } from 'hono/utils/http-status';
import { bearer } from './account-routes.ts';
import type { Accounts } from './accounts.ts';
import { builtInReply } from './built-in-model.ts';
import { ChatRequest, estimateTokens, type ModelReply, streamEvents, textOf, wholeAnswer } from './chat-completion.ts';
import type { ConnectedModel } from './connected-model.ts';
import { eventStream } from './event-stream.ts';
import { STANDARD_MODELS } from './model-catalogue.ts';
import type { ScriptedReplies } from './scripted-replies.ts';

/**
 * The program chooses the error card and whether to try again from these words, and it would also read a status
 * in any longer number: no message may hold ids, addresses or ports.
 */
export const ROUTER_ERRORS = {
  'invalid api key': { status: 401, type: 'authentication_error', text: 'invalid api key' },
  'insufficient balance': { status: 402, type: 'billing_error', text: 'insufficient balance' },
  'model not found': { status: 404, type: 'invalid_request_error', text: 'model not found' },
  'maximum context length': {
    status: 400,
    type: 'invalid_request_error',
    text: 'the messages are longer than the maximum context length of this model',
  },
  'invalid request': { status: 400, type: 'invalid_request_error', text: 'the request is not a chat completion' },
  'rate limit': { status: 429, type: 'rate_limit_error', text: 'rate limit reached, please slow down' },
  'upstream unavailable': { status: 502, type: 'upstream_error', text: 'upstream unavailable' },
} as const satisfies Record<string, { status: ContentfulStatusCode; type: string; text: string }>;

export type RouterError = keyof typeof ROUTER_ERRORS;

/**
 * The code in the body is the table key with underscores for spaces, so 'rate limit' is sent as
 * "rate_limit" with status 429.
 */
export function routerError(code: RouterError): Response {
  const { status, type, text } = ROUTER_ERRORS[code];
  return Response.json({ error: { message: text, type, code: code.replaceAll(' ', '_') } }, { status });
}

export function modelRouterRoutes(
  accounts: Accounts,
  connected: ConnectedModel | undefined,
  scripted: ScriptedReplies,
): Hono {
  const routes = new Hono();

  routes.get('/v1/models', async (c) => {
    if (!connected) return c.json({ object: 'list', data: STANDARD_MODELS });
    try {
      return c.json({ object: 'list', data: await connected.catalogue() });
    } catch {
      return routerError('upstream unavailable');
    }
  });

  routes.post('/v1/chat/completions', async (c) => {
    const account = accounts.ofRouterKey(bearer(c));
    if (!account) return routerError('invalid api key');
    if (account.balance <= 0) return routerError('insufficient balance');
    // A body that is no JSON becomes undefined, which the schema rejects, so it gets the same 400
    // as JSON of the wrong shape instead of an exception.
    const { data: request } = ChatRequest.safeParse(await c.req.json().catch(() => undefined));
    if (!request) return routerError('invalid request');

    // Taken before any model is looked up, so a script also works for an unknown model name and in
    // front of a connected model.
    const planned = scripted.take(request);
    if (planned?.error) return routerError(planned.error);
    if (planned) return answer(request, planned, planned.delayMs);

    if (connected) {
      // The caller's abort signal is handed on with the request. A rejection becomes a 502 here,
      // since nothing further out in this handler catches it.
      return connected.complete(request, c.req.raw.signal).catch(() => routerError('upstream unavailable'));
    }
    const model = STANDARD_MODELS.find(({ id }) => id === request.model);
    if (!model) return routerError('model not found');
    // Adds up the estimate of each message. A sum equal to the limit still passes: with a context
    // length of 100, messages of 60 and 40 tokens are answered, 61 and 40 are refused.
    const length = request.messages.reduce((sum, message) => sum + estimateTokens(textOf(message)), 0);
    if (length > model.context_length) return routerError('maximum context length');

    return answer(request, builtInReply(request));
  });

  return routes;
}

/**
 * The delay matters only to a stream; built-in replies leave it at 0.
 */
function answer(request: ChatRequest, reply: ModelReply, delayMs = 0): Response {
  if (request.stream) return eventStream(streamEvents(request, reply), delayMs);
  return Response.json(wholeAnswer(request, reply));
}
