import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { json } from 'node:stream/consumers';
import { type ModelCall, type Protocol, readModelCall } from './scripted-requests.ts';
import { type Saying, wireOf } from './scripted-wire.ts';

export type Step =
  | Saying
  /** Written as it stands. */
  | { raw: string }
  /** Continues when the promise has resolved. */
  | { wait: () => Promise<unknown> }
  /** Says nothing more and keeps the line open; as the first step, not even a status. */
  | 'silence'
  /** Breaks the connection. */
  | 'cut'
  /** Ends the HTTP answer properly, but before the model's last word. */
  | 'end';

/** A text, a stream of steps, or a whole HTTP answer. */
export type Reply = string | Step[] | { status: number; body: string | object; headers?: Record<string, string> };

export type Script = Reply | ((call: ModelCall) => Reply | Promise<Reply>);

/** The key that `configuration` names; give the server `SCRIPTED_VARIABLES`. */
export const SCRIPTED_KEY = 'sk-scripted-0123456789abcdef';
export const SCRIPTED_VARIABLES = { SCRIPTED_API_KEY: SCRIPTED_KEY };

/** Starts a provider on loopback that gives these replies, one to each call. End it with `close`. */
export async function startScriptedProvider(...replies: Script[]): Promise<ScriptedProvider> {
  const provider = new ScriptedProvider();
  provider.reply(...replies);
  await provider.listen();
  return provider;
}

/**
 * A model provider for both protocols that answers from a script, and refuses the conversations that real ones refuse.
 */
export class ScriptedProvider {
  /** All that came, oldest first. */
  readonly calls: ModelCall[] = [];
  /** The answer to calls for which no reply is prepared. */
  otherwise: Script = { status: 500, body: { error: { message: 'The script has no further reply' } } };
  /** The number of answers in progress. */
  open = 0;

  private readonly replies: Script[] = [];
  // Only the client closes idle connections: a busy test would close one that is just used again.
  private readonly server = createServer({ keepAliveTimeout: 0 }, (request, response) => {
    this.serve(request, response).catch((error) => response.destroy(error));
  });

  /** The base address for both protocols. */
  get url(): string {
    // A server on a port always has an address of this form.
    return `http://127.0.0.1:${(this.server.address() as AddressInfo).port}/v1`;
  }

  /** A global configuration with "scripted/model" as its model; `options` and `model` go over the entry's own. */
  configuration(protocol: Protocol = 'openai', { options, model }: { options?: object; model?: object } = {}) {
    const scripted = {
      protocol,
      options: { baseURL: this.url, apiKey: '{env:SCRIPTED_API_KEY}', ...options },
      models: { model: { id: 'vendor/model', modalities: { input: ['text', 'image'] }, ...model } },
    };
    return { model: 'scripted/model', provider: { scripted } };
  }

  reply(...replies: Script[]): void {
    this.replies.push(...replies);
  }

  async listen(): Promise<void> {
    await once(this.server.listen(0, '127.0.0.1'), 'listening');
  }

  async close(): Promise<void> {
    const closed = once(this.server.close(), 'close');
    this.server.closeAllConnections();
    await closed;
  }

  private async serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    if (request.method === 'GET') {
      response.end(JSON.stringify({ object: 'list', data: [{ id: 'vendor/model', object: 'model' }] }));
      return;
    }
    this.open += 1;
    response.once('close', () => {
      this.open -= 1;
    });
    const protocol = request.url?.endsWith('/messages') ? 'anthropic' : 'openai';
    const call = readModelCall(protocol, request.headers, await json(request));
    const number = this.calls.push(call);
    const reply = await this.replyTo(call);
    if (typeof reply === 'string') await stream(response, wireOf(protocol, number), [{ text: reply }]);
    else if (Array.isArray(reply)) await stream(response, wireOf(protocol, number), reply);
    else {
      response.writeHead(reply.status, reply.headers);
      response.end(typeof reply.body === 'string' ? reply.body : JSON.stringify(reply.body));
    }
  }

  private async replyTo(call: ModelCall): Promise<Reply> {
    if (call.fault) return { status: 400, body: { error: { message: call.fault } } };
    const script = this.replies.shift() ?? this.otherwise;
    try {
      return typeof script === 'function' ? await script(call) : script;
    } catch (error) {
      // An expectation inside a script shows as the error of the run.
      return { status: 400, body: { error: { message: `The script failed: ${error}` } } };
    }
  }
}

async function stream(response: ServerResponse, wire: ReturnType<typeof wireOf>, steps: Step[]): Promise<void> {
  const write = (text: string) => new Promise((resolve) => response.write(text, resolve));
  if (steps[0] !== 'silence' && steps[0] !== 'cut') {
    response.writeHead(200, { 'Content-Type': 'text/event-stream' });
    await write(wire.opening());
  }
  for (const step of steps) {
    if (response.destroyed) return;
    if (step === 'cut') response.destroy();
    if (step === 'end') response.end();
    if (typeof step === 'string') return;
    if ('wait' in step) await step.wait();
    else await write('raw' in step ? step.raw : wire.say(step));
    if ('error' in step) return void response.end();
  }
  response.end(wire.closing());
}
