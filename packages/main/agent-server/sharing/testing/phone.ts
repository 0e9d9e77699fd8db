import { once } from 'node:events';
import { type IncomingMessage, type OutgoingHttpHeaders, request } from 'node:http';
import { text } from 'node:stream/consumers';

interface Call {
  method?: string;
  headers?: OutgoingHttpHeaders;
  body?: string | Buffer;
}

/** A plain HTTP client. It sends every path exactly as it is given. */
export class Phone {
  constructor(
    private readonly port: number,
    private readonly token: string,
  ) {}

  /** Resolves when the response headers have arrived. The caller reads the body, or destroys it. */
  async open(path: string, { method = 'GET', headers, body }: Call = {}): Promise<IncomingMessage> {
    const sent = request({
      port: this.port,
      path,
      method,
      headers: { Authorization: `Bearer ${this.token}`, 'Content-Type': 'application/json', ...headers },
      agent: false,
    });
    const [answer] = await once(sent.end(body), 'response');
    // Some tests close a connection on purpose. Whoever reads the body gets that error too.
    for (const side of [sent, answer]) side.on('error', () => {});
    return answer;
  }

  async ask(path: string, call?: Call) {
    const answer = await this.open(path, call);
    return { status: answer.statusCode, headers: answer.headers, text: await text(answer) };
  }

  /** The body of a request that must succeed. */
  async get<Body>(path: string): Promise<Body> {
    const answer = await this.ask(path);
    if (answer.status !== 200) throw new Error(`${path}: ${answer.status} ${answer.text}`);
    return JSON.parse(answer.text);
  }

  /** An event stream that has started. */
  stream(headers?: OutgoingHttpHeaders): Promise<IncomingMessage> {
    return this.open('/event', { headers: { Accept: 'text/event-stream', ...headers } });
  }
}

/** Resolves when the response has ended or was cut off. */
export function ended(answer: IncomingMessage): Promise<void> {
  return new Promise((resolve) => answer.resume().once('close', resolve));
}
