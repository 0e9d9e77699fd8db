import type { AddressInfo } from 'node:net';
import { createAdaptorServer } from '@hono/node-server';
import { type Context, Hono } from 'hono';
import { bodyLimit } from 'hono/body-limit';
import { accountRoutes } from './account-routes.ts';
import { Accounts, type SmsCode } from './accounts.ts';
import { CloudChat } from './cloud-chat.ts';
import { cloudChatRoutes } from './cloud-chat-routes.ts';
import { ConnectedModel, type ModelServerSettings } from './connected-model.ts';
import { Refusal } from './envelope.ts';
import { fileRoutes } from './file-routes.ts';
import { STANDARD_MODELS } from './model-catalogue.ts';
import { modelRouterRoutes } from './model-router.ts';
import { ScriptedReplies } from './scripted-replies.ts';
import { TestControls } from './test-controls.ts';

const LARGEST_BODY_BYTES = 100 * 1024 * 1024;
const LOOPBACK_NAME = /^(?:127\.0\.0\.1|localhost|\[::1\])(?::\d+)?$/i;

export interface CloudOptions {
  port: number;
  /** The folder that holds everything the service keeps. */
  data: string;
  modelServer?: ModelServerSettings;
  announceCode: (code: SmsCode) => void;
}

export interface RunningCloud {
  origin: string;
  stop(): Promise<void>;
}

export async function startCloud(options: CloudOptions): Promise<RunningCloud> {
  const accounts = new Accounts(options.data);
  const connected = options.modelServer && new ConnectedModel(options.modelServer);

  const controls = new TestControls();
  const scripted = new ScriptedReplies();

  const app = new Hono();
  // A page of a foreign site that has its name resolved to this machine still sends that name.
  app.use(async (c, next) => {
    if (LOOPBACK_NAME.test(c.req.header('Host') ?? '')) return next();
    return c.text('This service answers only to its loopback address.', 403);
  });
  app.use(bodyLimit({ maxSize: LARGEST_BODY_BYTES, onError: tooLarge }));
  app.use(controls.watch);
  app.onError((error, c) => {
    if (error instanceof Refusal) return c.json({ code: error.code, msg: error.message, data: null });
    console.error(error);
    return c.json({ code: 500, msg: '本地云内部错误', data: null }, 500);
  });

  app.get('/health', (c) => c.json({ ok: true }));
  // Asked once when a page starts, before anybody has signed in.
  app.get('/api/v1/model/list', (c) =>
    c.json({ code: 0, msg: 'success', data: STANDARD_MODELS.map(({ id, name }) => ({ model: id, name })) }),
  );
  app.route('/', accountRoutes(accounts, options.announceCode));
  app.route('/', modelRouterRoutes(accounts, connected, scripted));
  app.route('/', fileRoutes(accounts, options.data));
  app.route('/', cloudChatRoutes(accounts, new CloudChat(options.data)));
  app.route('/', controls.routes(accounts, scripted));

  const server = createAdaptorServer({ fetch: app.fetch });
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject);
    server.listen(options.port, '127.0.0.1', resolve);
  });
  const { port } = server.address() as AddressInfo;

  return {
    origin: `http://127.0.0.1:${port}`,
    stop: () =>
      new Promise((resolve) => {
        server.close(() => resolve());
        if ('closeAllConnections' in server) server.closeAllConnections();
      }),
  };
}

/** The rest of the body is never read, so this connection cannot serve another request. */
function tooLarge(c: Context): Response {
  return c.json({ code: 413, msg: '文件过大', data: null }, 413, { Connection: 'close' });
}
