// A caller that knows the routes and nothing of the code behind them.

// biome-ignore lint/suspicious/noExplicitAny: the tests themselves say what shape an answer must have
export type Json = any;

interface Cloud {
  origin: string;
  codeFor(phone: string): Promise<string>;
}

let lastPhone = 13_900_000_000;
export const newPhone = () => String(++lastPhone);

export const STANDARD_MODEL = 'deepseek/deepseek-v4-flash';

export class CloudUser {
  /** Without a session, the user has not signed in. */
  constructor(
    private readonly cloud: Cloud,
    readonly phone = '',
    readonly session = '',
  ) {}

  static async signIn(cloud: Cloud, phone = newPhone()): Promise<CloudUser> {
    const visitor = new CloudUser(cloud);
    await visitor.data('POST', 'account/code', { phone, type: 'login' });
    const code = await cloud.codeFor(phone);
    const login = { phone, code, source: 'terminal', timestamp: String(Date.now()), type: 'login' };
    return new CloudUser(cloud, phone, (await visitor.data('POST', 'account/msg_login', login)).session_id);
  }

  /** Calls a route below "/api/v1/". A file goes as the field "file" of a form. */
  request(method: string, route: string, body?: object): Promise<Response> {
    const headers: Record<string, string> = this.session ? { Authorization: `Bearer ${this.session}` } : {};
    const address = `${this.cloud.origin}/api/v1/${route}`;
    if (body instanceof File) {
      const form = new FormData();
      form.set('file', body);
      return fetch(address, { method, headers, body: form });
    }
    return fetch(address, {
      method,
      headers: { ...headers, 'Content-Type': 'application/json' },
      body: JSON.stringify(body),
    });
  }

  /** The envelope. Any status but 200 fails, as it does in the program. */
  async call(method: string, route: string, body?: object): Promise<Json> {
    const answer = await this.request(method, route, body);
    if (answer.status !== 200) throw new Error(`${method} ${route}: HTTP ${answer.status}`);
    return answer.json();
  }

  /** The data of a success. */
  async data(method: string, route: string, body?: object): Promise<Json> {
    const { code, msg, data } = await this.call(method, route, body);
    if (code !== 0) throw new Error(`${method} ${route}: ${code} ${msg}`);
    return data;
  }

  async routerKeys(): Promise<Json[]> {
    return (await this.data('GET', 'account/plexa/keys')).records;
  }

  /** The key that the program takes after a login. */
  async routerKey(): Promise<string> {
    return (await this.routerKeys()).find(({ disabled, apiKey }) => !disabled && !apiKey.includes('****')).apiKey;
  }

  /** Opens a conversation, or adds to the one that the fields name. */
  ask(question: string, fields: object = {}): Promise<{ questionId: number; conversationId: number }> {
    const asked = { question, answer: '', conversationType: 0, questionType: 0, model: STANDARD_MODEL, search: 0 };
    return this.data('POST', 'conversation/question', { ...asked, ...fields });
  }

  async questions(conversationId: number, page = 1): Promise<{ items: Json[]; hasMore: boolean }> {
    return this.data('GET', `conversation/question/list?conversationId=${conversationId}&page=${page}&pageSize=10`);
  }

  /** Registers a workspace for remote access. */
  share(workspaceId: string, desktopFingerprint = 'desk'): Promise<Response> {
    const texts = { lanEndpoints: '[]', capabilities: '{"sse":true,"image":true}' };
    const names = { name: '项目', directory: '/home/me/project', desktopName: 'Desk' };
    const sharing = { workspaceId, desktopFingerprint, mobileToken: 'mobile-secret', ...texts, ...names };
    return this.request('POST', 'workspace-remote/register', sharing);
  }
}

export function jsonOf(answer: Response | Promise<Response>): Promise<Json> {
  return Promise.resolve(answer).then((arrived) => arrived.json());
}

export function complete(origin: string, key: string, request: object, signal?: AbortSignal): Promise<Response> {
  return fetch(`${origin}/v1/chat/completions`, {
    method: 'POST',
    headers: { Authorization: `Bearer ${key}`, 'Content-Type': 'application/json' },
    body: JSON.stringify({
      model: STANDARD_MODEL,
      stream: true,
      stream_options: { include_usage: true },
      messages: [{ role: 'user', content: '你好' }],
      ...request,
    }),
    signal,
  });
}

/** The events of a stream, read as strictly as the program reads them. */
export async function eventsOf(answer: Response): Promise<Json[]> {
  const [type, text] = [answer.headers.get('Content-Type'), await answer.text()];
  if (type !== 'text/event-stream' || !/^(data: [^\r\n]+\n\n)*data: \[DONE\]\n\n$/.test(text)) {
    throw new Error(`This is no event stream: ${type} ${text}`);
  }
  return text
    .split('\n\n')
    .slice(0, -2)
    .map((block) => JSON.parse(block.slice('data: '.length)));
}
