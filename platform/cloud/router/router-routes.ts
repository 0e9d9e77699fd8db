/*
 * Serves the model list, chat completions, and two development endpoints that queue and clear
 * scripted replies. A completion passes the key, balance and shape checks in that order, and the
 * first one that fails decides the error. Scripted and built-in replies are then cut and encoded
 * here, while a connected server's response is handed on as it is. The queue lives in the closure
 * of one `routerRoutes` call, so its handlers share it.
 */
import { Hono } from 'hono';
import type { Accounts } from '../accounts/accounts.ts';
import { eventStream } from '../http/event-stream.ts';
import { bearer, jsonOf } from '../http/request-content.ts';
import { builtInReply } from './built-in-model.ts';
import {
  ChatRequest,
  type ModelReply,
  promptTokens,
  streamedAnswer,
  wholeAnswer,
  withinTokenLimit,
} from './chat-completion.ts';
import type { ConnectedModel } from './connected-model.ts';
import { STANDARD_MODELS } from './model-catalogue.ts';
import { routerError } from './router-errors.ts';
import { ScriptedReplies } from './scripted-replies.ts';

/** The model router. A test's scripted reply comes first, then the connected server, else the built-in model. */
export function routerRoutes(accounts: Accounts, connected: ConnectedModel | undefined): Hono {
  const routes = new Hono();
  const scripted = new ScriptedReplies();
  const standardCatalogue = JSON.stringify({ object: 'list', data: STANDARD_MODELS });

  routes.get('/v1/models', (c) => {
    if (!connected) return new Response(standardCatalogue, { headers: { 'Content-Type': 'application/json' } });
    // The second argument of `then` catches a failed catalogue.
    return connected.catalogue().then((data) => c.json({ object: 'list', data }), unreachable);
  });

  routes.post('/v1/chat/completions', (c) => {
    const account = accounts.ofRouterKey(bearer(c));
    if (!account) return routerError('invalid api key');
    if (account.balance <= 0) return routerError('insufficient balance');
    const { data: request } = ChatRequest.safeParse(jsonOf(c));
    if (!request) return routerError('invalid request');

    const planned = scripted.take(request);
    if (planned) return planned.error ? routerError(planned.error) : answer(request, planned, planned.delayMs);
    const { signal } = c.req.raw;
    // A caller who hangs up also makes the fetch reject. That says nothing about the server, so it
    // is not logged as unreachable.
    if (connected)
      return connected
        .complete(request, signal)
        .catch((error) => (signal.aborted ? routerError('upstream unavailable') : unreachable(error)));

    const model = STANDARD_MODELS.find(({ id }) => id === request.model);
    if (!model) return routerError('model not found');
    // An estimate: a million characters count as 333,335 tokens, too many for a context of
    // 200,000.
    if (promptTokens(request) > model.context_length) return routerError('maximum context length');
    return answer(request, builtInReply(request));
  });

  routes.post('/__dev/replies', (c) => {
    scripted.add(jsonOf(c));
    return c.json({ ok: true });
  });
  routes.delete('/__dev/replies', (c) => {
    scripted.clear();
    return c.json({ ok: true });
  });

  return routes;
}

function answer(request: ChatRequest, whole: ModelReply, delayMs = 0): Response {
  // Cut first, so that text, finish reason and usage agree in both forms.
  const reply = withinTokenLimit(request, whole);
  if (request.stream) return eventStream(streamedAnswer(request, reply), delayMs);
  return Response.json(wholeAnswer(request, reply));
}

/** The answer must not contain addresses or numbers, so the cause goes to the terminal. */
function unreachable(error: unknown): Response {
  // Node's fetch rejects with a general error and keeps the network failure in its `cause`.
  const cause = error instanceof Error ? (error.cause ?? error) : error;
  console.log(`模型服务不可用 / The model server is unavailable: ${cause}`);
  return routerError('upstream unavailable');
}
