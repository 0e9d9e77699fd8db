import { randomBytes, timingSafeEqual } from 'node:crypto';
import { once } from 'node:events';
import { cpSync, mkdirSync } from 'node:fs';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { isAbsolute, join } from 'node:path';
import { fieldsOf } from '@velmor/shared/is-record';
import { messageOf } from '../../core/base/error-message.ts';
import { firstText } from '../../core/base/json-texts.ts';
import { replaceFile } from '../../core/storage/atomic-write.ts';
import { isOfficeApp, type OfficeSetup, PLUGIN_FOLDER } from './office-apps.ts';
import type { OfficeSetupReply } from './office-connection.ts';
import { findCurrentUserMessageId, type OfficeWorkspace } from './office-workspace.ts';

/**
 * Counted in characters of the decoded text, not in bytes.
 */
const MAX_BODY_LENGTH = 8192;
const MAX_CACHED_ANSWERS = 512;
const INVALID_REQUEST = 'Invalid Office setup request';

export interface SetupServerNeeds {
  configDir: string;
  resourcesDir: string;
  findWorkspace(directory: string, signal: AbortSignal): Promise<OfficeWorkspace | undefined>;
  /** Installs the app if it is missing, and connects it. */
  setUp(setup: OfficeSetup, workspace: OfficeWorkspace): Promise<OfficeSetupReply>;
}

interface Answer {
  status: number;
  body: object;
}

/**
 * Serves the agent's tool "setup_office" on loopback, and writes the address and the token into "desktop.json".
 * @param stop Cancels every setup under way and closes the server.
 */
export async function startOfficeSetupServer(needs: SetupServerNeeds, stop: AbortSignal): Promise<void> {
  stop.throwIfAborted();
  const folder = join(needs.configDir, PLUGIN_FOLDER);
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  // Overwrites files of the same name and leaves others in the folder, so an earlier descriptor
  // stays until it is replaced below.
  cpSync(join(needs.resourcesDir, PLUGIN_FOLDER), folder, { recursive: true });

  // A new token for each start: one read from an older descriptor gets a 404.
  const token = randomBytes(32).toString('hex');
  const endpoint = new OfficeSetupServer(needs, token);
  const server = createServer((request, response) => void endpoint.serve(request, response)).unref();
  // Closing the connections also fires "close" on open responses, which aborts the signal of a
  // setup in progress.
  const close = () => server.close().closeAllConnections();
  try {
    // Port 0 lets the system choose a free port. A failure to listen rejects here and ends in the
    // catch block.
    await once(server.listen(0, '127.0.0.1'), 'listening');
    // The descriptor of a later start must not be replaced.
    stop.throwIfAborted();
    const { port } = fieldsOf(server.address());
    if (!port) throw new Error('Office setup is unavailable');
    replaceFile(join(folder, 'desktop.json'), JSON.stringify({ url: `http://127.0.0.1:${port}/setup`, token }), 0o600);
    // Nothing is awaited since the last abort check, so an abort cannot slip in before this
    // listener exists.
    stop.addEventListener('abort', close);
  } catch (error) {
    close();
    throw error;
  }
}

class OfficeSetupServer {
  /** A model that repeats a setup within one turn gets the first answer, and causes no second download or prompt. */
  private readonly answers = new Map<string, Answer>();
  private busy = false;

  constructor(
    private readonly needs: SetupServerNeeds,
    private readonly token: string,
  ) {}

  async serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const connection = new AbortController();
    // "close" also fires after a completed response; the setup has ended by then, so that abort
    // cancels nothing.
    response.once('close', () => connection.abort());
    const { status, body } = await this.answer(request, connection.signal);
    if (connection.signal.aborted) return;
    response.writeHead(status, { 'Content-Type': 'application/json' }).end(JSON.stringify(body));
  }

  private async answer(request: IncomingMessage, signal: AbortSignal): Promise<Answer> {
    // A wrong method, path or token gets the same empty 404. The URL is compared whole, so
    // "/setup?x=1" does not match either.
    if (request.method !== 'POST' || request.url !== '/setup' || !this.isAuthorised(request)) {
      return { status: 404, body: {} };
    }
    if (this.busy) return { status: 409, body: { message: 'An Office setup is already in progress' } };
    // Set with no await after the check, so two requests cannot both pass. It covers reading the
    // body too.
    this.busy = true;
    try {
      // The await matters: without it, "finally" would clear the flag while the setup still runs,
      // and "catch" would miss its rejection.
      return await this.setUpOnce(await readRequest(request), signal);
    } catch (error) {
      return failureOf(error);
    } finally {
      this.busy = false;
    }
  }

  private async setUpOnce(request: OfficeSetupRequest, signal: AbortSignal): Promise<Answer> {
    const { app, scope, directory, sessionId } = request;
    const workspace = await this.needs.findWorkspace(directory, signal);
    if (!workspace) throw new Error('Office setup requires a registered local workspace');
    const messageId = await findCurrentUserMessageId(workspace, sessionId, signal);
    // A new user message gives a new key, so the same app can be set up again in the next turn.
    const key = JSON.stringify([workspace.id, sessionId, messageId, app, scope]);
    // A rejected setup becomes a 400 answer and is stored like a success. Errors from the two
    // lookups above are thrown instead and are not stored.
    const answer =
      this.answers.get(key) ??
      (await this.needs.setUp({ app, scope, signal }, workspace).then((body) => ({ status: 200, body }), failureOf));
    this.answers.set(key, answer);
    // A Map lists keys by first insertion, and setting a known key does not move it. The 513th key
    // therefore drops the one that was added first.
    const [oldest = ''] = this.answers.keys();
    if (this.answers.size > MAX_CACHED_ANSWERS) this.answers.delete(oldest);
    return answer;
  }

  private isAuthorised({ headers }: IncomingMessage): boolean {
    // timingSafeEqual throws on buffers of different length, so the lengths are compared first.
    const [given, wanted] = [Buffer.from(headers.authorization ?? ''), Buffer.from(`Bearer ${this.token}`)];
    return given.length === wanted.length && timingSafeEqual(given, wanted);
  }
}

type OfficeSetupRequest = Omit<OfficeSetup, 'signal'> & { directory: string; sessionId: string };

async function readRequest(request: IncomingMessage): Promise<OfficeSetupRequest> {
  // Chunks are added only while the text is within the limit: after 8000 characters, a chunk of
  // 1000 makes 9000, later chunks are dropped, and the check below rejects the request.
  let text = '';
  // Read to the end: leaving the loop early would close the connection before the answer is written.
  for await (const chunk of request.setEncoding('utf8')) if (text.length <= MAX_BODY_LENGTH) text += chunk;
  if (text.length > MAX_BODY_LENGTH) throw new Error(INVALID_REQUEST);
  // Only a missing scope becomes "global"; null is rejected below. Malformed JSON throws here and
  // is answered with 400.
  const { app, scope = 'global', ...rest } = fieldsOf(JSON.parse(text));
  const [directory, sessionId] = [firstText(rest.directory), firstText(rest.sessionId)];
  if (!isOfficeApp(app) || (scope !== 'global' && scope !== 'workspace') || !isAbsolute(directory) || !sessionId) {
    throw new Error(INVALID_REQUEST);
  }
  return { app, scope, directory, sessionId };
}

function failureOf(error: unknown): Answer {
  // Only the first line reaches the agent: "Download failed\nmore details" becomes "Download
  // failed".
  return { status: 400, body: { message: messageOf(error).split('\n')[0] || 'Office setup failed' } };
}
