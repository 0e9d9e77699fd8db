import { createParser } from 'eventsource-parser';
import { type Dispatcher, request as httpRequest } from 'undici';
import { codeOf, RunFailure, wordsOf } from '../run-failure.ts';
import { anthropicProtocol } from './anthropic-protocol.ts';
import type {
  AnswerPiece,
  AnswerReader,
  Finish,
  ModelEndpoint,
  ModelProtocol,
  ModelRequest,
} from './model-protocol.ts';
import { openAiProtocol } from './openai-protocol.ts';
import { providerFailure, unreadableAnswer } from './provider-failure.ts';

const PROTOCOLS = { openai: openAiProtocol, anthropic: anthropicProtocol };

/** Several times the longest answer of any model, with the wrapping of every token. */
const MAX_STREAM_CHARACTERS = 128 * 1024 * 1024;
const MAX_EVENT_CHARACTERS = 8 * 1024 * 1024;
const MAX_ERROR_CHARACTERS = 64 * 1024;
/** How long after the model's last event the end of the HTTP answer may take. */
const LAST_BYTES_MS = 1000;

/** An HTTP header cannot contain them, so the request would fail as if the connection had. */
const UNSENDABLE = /[^\t\x20-\x7e\x80-\xff]/;

/** How a connection fails that the provider closed while it lay idle. */
const STALE_CONNECTION = new Set<unknown>(['ECONNRESET', 'EPIPE', 'UND_ERR_SOCKET']);

/**
 * Asks a model and hands on each piece of the answer the moment it arrives. A failed call is not repeated, the run does
 * that; only a request that never reached the model goes out a second time.
 * @throws RunFailure, or the signal's reason
 */
export async function askModel(
  endpoint: ModelEndpoint,
  request: ModelRequest,
  signal: AbortSignal,
  emit: (piece: AnswerPiece) => void,
): Promise<Finish> {
  const { provider, traits } = endpoint;
  if (!provider.apiKey && !provider.keyless) throw unauthorized(`no API key for provider ${provider.id}`);
  if (provider.apiKey && UNSENDABLE.test(provider.apiKey)) {
    throw unauthorized(`the API key for provider ${provider.id} contains characters that no key has`);
  }
  const temperature = traits.refusesTemperature ? undefined : request.temperature;
  try {
    return await new ModelCall(endpoint, signal).answer({ ...request, temperature }, emit);
  } catch (error) {
    // Many reasoning models refuse any temperature, and only their error message says so.
    if (temperature === undefined || !refusesTemperature(error)) throw error;
    traits.refusesTemperature = true;
    return new ModelCall(endpoint, signal).answer({ ...request, temperature: undefined }, emit);
  }
}

function unauthorized(reason: string): RunFailure {
  return new RunFailure('ProviderAuthError', `Unauthorized: ${reason}`, { statusCode: 401 });
}

function refusesTemperature(error: unknown): boolean {
  return error instanceof RunFailure && error.details.statusCode === 400 && /temperature/i.test(error.message);
}

/** One request with its answer and its time-outs. */
class ModelCall {
  private readonly protocol: ModelProtocol;
  private readonly url: string;
  private readonly stopper = new AbortController();
  private silence: NodeJS.Timeout | undefined;

  constructor(
    private readonly endpoint: ModelEndpoint,
    private readonly signal: AbortSignal,
  ) {
    this.protocol = PROTOCOLS[endpoint.provider.protocol];
    this.url = endpoint.provider.baseURL + this.protocol.path;
  }

  async answer(request: ModelRequest, emit: (piece: AnswerPiece) => void): Promise<Finish> {
    this.signal.throwIfAborted();
    const stop = () => this.stopper.abort(this.signal.reason);
    this.signal.addEventListener('abort', stop);
    this.allowSilence(this.endpoint.provider.timeoutMs);
    try {
      const { statusCode, body } = await this.post(JSON.stringify(this.protocol.body(this.endpoint.model, request)));
      // While we read, the reading reports them; afterwards they no longer matter.
      body.on('error', () => undefined);
      const texts = this.textsOf(body.iterator({ destroyOnReturn: false }));
      if (statusCode >= 300) throw providerFailure(await beginningOf(texts), statusCode);
      const finish = await readStream(texts, this.protocol.reader(emit));
      // Read the response to its end, so that the next step can use the connection again. A failure does not matter.
      body.dump({ limit: MAX_ERROR_CHARACTERS, signal: AbortSignal.timeout(LAST_BYTES_MS) }).catch(() => undefined);
      return finish;
    } catch (error) {
      this.stopper.abort();
      // The address may contain a user name and a password.
      if (error instanceof RunFailure) error.details.metadata = { url: this.url.replace(/\/\/[^/]*@/, '//') };
      throw error;
    } finally {
      clearTimeout(this.silence);
      this.signal.removeEventListener('abort', stop);
    }
  }

  /** Redirects are not followed: the key would go along. */
  private async post(body: string): Promise<Dispatcher.ResponseData> {
    const { provider, model } = this.endpoint;
    const own = { 'content-type': 'application/json', accept: 'text/event-stream', 'user-agent': 'velmor' };
    const given = Object.entries(model.headers).map(([name, value]) => [name.toLowerCase(), value]);
    const headers = { ...own, ...this.protocol.headers(provider.apiKey), ...Object.fromEntries(given) };
    const limits = { signal: this.stopper.signal, headersTimeout: 0, bodyTimeout: 0 };
    const send = async () => httpRequest(this.url, { method: 'POST', headers, body, ...limits });
    return send()
      .catch((error) => (STALE_CONNECTION.has(codeOf(error)) ? send() : Promise.reject(error)))
      .catch((error) => Promise.reject(this.connectionFailure(error)));
  }

  private async *textsOf(body: AsyncIterable<Uint8Array>): AsyncGenerator<string> {
    const decoder = new TextDecoder();
    try {
      for await (const chunk of body) {
        this.allowSilence(this.endpoint.provider.chunkTimeoutMs);
        yield decoder.decode(chunk, { stream: true });
      }
    } catch (error) {
      throw this.connectionFailure(error);
    }
  }

  private allowSilence(ms: number): void {
    clearTimeout(this.silence);
    this.silence = setTimeout(() => {
      this.stopper.abort(new RunFailure('APIError', `Timeout: the provider sent nothing for ${ms / 1000} s`));
    }, ms);
  }

  private connectionFailure(error: unknown): unknown {
    if (this.stopper.signal.aborted) return this.stopper.signal.reason;
    return new RunFailure('APIError', `The connection to the provider failed: ${wordsOf(error)}`);
  }
}

async function readStream(texts: AsyncIterable<string>, reader: AnswerReader): Promise<Finish> {
  let length = 0;
  /** The text before the first event. If the answer is no event stream, the error message quotes it. */
  let strange: string | undefined = '';
  const parser = createParser({
    maxBufferSize: MAX_EVENT_CHARACTERS,
    onEvent: ({ data }) => {
      strange = undefined;
      if (data !== '' && !reader.ended) reader.read(data);
    },
    onError: ({ type }) => {
      if (type === 'max-buffer-size-exceeded') throw unreadableAnswer(strange ?? '');
    },
  });
  try {
    for await (const text of texts) {
      length += text.length;
      if (length > MAX_STREAM_CHARACTERS) throw new RunFailure('APIError', "The provider's answer does not end");
      if (strange !== undefined && strange.length < MAX_ERROR_CHARACTERS) strange += text;
      parser.feed(text);
      if (reader.ended) break;
    }
    // The last event may lack its empty line.
    parser.feed('\n\n');
  } catch (error) {
    // After the model's last word only the token counts can get lost.
    if (!reader.finish) throw error;
  }
  if (reader.finish) return reader.finish;
  if (strange) throw unreadableAnswer(strange);
  throw new RunFailure('APIError', 'The connection to the provider closed before the answer was complete');
}

async function beginningOf(texts: AsyncIterable<string>): Promise<string> {
  let beginning = '';
  for await (const text of texts) {
    beginning += text;
    if (beginning.length > MAX_ERROR_CHARACTERS) break;
  }
  return beginning;
}
