import { join } from 'node:path';
import { type Context, Hono } from 'hono';
import { z } from 'zod';
import { accountRoutes } from './accounts/account-routes.ts';
import { Accounts, type SmsCode } from './accounts/accounts.ts';
import { keyRoutes } from './accounts/key-routes.ts';
import { SignedTokens } from './accounts/signed-tokens.ts';
import { chatRoutes } from './chat/chat-routes.ts';
import { Conversations } from './chat/conversations.ts';
import { ModelAnswers } from './chat/model-answer.ts';
import { type ConsoleLogin, consoleRoutes } from './console/console-routes.ts';
import { fileRoutes } from './files/file-routes.ts';
import { hostingRoutes } from './hosting/hosting-routes.ts';
import { MergeRequests } from './hosting/merge-requests.ts';
import { Refusal, refused } from './http/envelope.ts';
import { type Arrival, Listener } from './http/listener.ts';
import { Hub } from './hub/hub.ts';
import { hubRoutes } from './hub/hub-routes.ts';
import { mcpServerRoutes } from './hub/mcp-server-routes.ts';
import { releaseRoutes } from './releases/release-routes.ts';
import { Releases } from './releases/releases.ts';
import { Registry } from './remote/registry.ts';
import { Relay } from './remote/relay.ts';
import { remoteRoutes } from './remote/remote-routes.ts';
import { ConnectedModel, type ModelServerSettings } from './router/connected-model.ts';
import { routerRoutes } from './router/router-routes.ts';
import { siteRoutes } from './site/site-routes.ts';
import { FileStore } from './store/file-store.ts';
import { ownSecrets } from './store/own-secrets.ts';
import { TestControls } from './test-controls/test-controls.ts';

export interface CloudOptions {
  port: number;
  /** The folder that holds everything the service keeps. */
  data: string;
  /** The folder with the hub's packages and the site's files. */
  published: string;
  /**
   * Serves "/__dev/" and lists the sign-in codes. Only tests set this, because every user of the machine can reach the
   * port.
   */
  testControls: boolean;
  modelServer?: ModelServerSettings;
  consoleLogin?: ConsoleLogin;
  announceCode: (code: SmsCode) => void;
}

export interface StartedCloud {
  origin: string;
  stop(): Promise<void>;
}

export async function startCloud(options: CloudOptions): Promise<StartedCloud> {
  const { data, published, modelServer, testControls } = options;
  // The port comes first: a second start by mistake must end before it tidies the folder of the first.
  const listener = await Listener.open(options.port);

  const secrets = ownSecrets(data);
  const accounts = new Accounts(data);
  const tokens = new SignedTokens(secrets.tokenKey);
  const registry = new Registry(data);
  const relay = new Relay(registry);
  const files = new FileStore(join(data, 'files'));
  const connectedModel = modelServer && new ConnectedModel(modelServer);
  const controls = testControls ? new TestControls() : undefined;

  const app = new Hono().onError(answerFailure);
  const services = [
    // Must be first, because it protects the controls that the services add.
    controls?.routes() ?? new Hono().all('/__dev/*', (c) => c.notFound()),
    accountRoutes(accounts, data, options.announceCode),
    keyRoutes(accounts, tokens),
    fileRoutes(accounts, files, data),
    chatRoutes(accounts, new Conversations(data), connectedModel && new ModelAnswers(connectedModel, files)),
    routerRoutes(accounts, connectedModel),
    hubRoutes(new Hub(join(published, 'hub')), secrets.hubKey),
    mcpServerRoutes(),
    remoteRoutes(accounts, registry, relay),
    releaseRoutes(new Releases(data, secrets.releaseKey)),
    consoleRoutes(accounts, tokens, options.consoleLogin),
    hostingRoutes(new MergeRequests(data)),
    siteRoutes({
      accounts,
      tokens,
      files: join(published, 'site'),
      modelServerUrl: modelServer?.url,
      listsCodes: testControls,
    }),
  ];
  for (const service of services) app.route('/', service);

  const answer = (arrival: Arrival) => app.fetch(arrival.request, arrival);
  listener.serve(
    (arrival) => (controls ? controls.watch(arrival, answer) : answer(arrival)),
    (request, socket, head) => relay.upgrade(request, socket, head),
  );
  return {
    origin: listener.origin,
    stop: () => {
      relay.stop();
      return listener.close();
    },
  };
}

function answerFailure(error: Error, c: Context): Response {
  if (error instanceof Refusal) return refused(error);
  // Routes without the envelope, the test controls among them, let the check of their body throw.
  if (error instanceof z.ZodError) return c.json({ error: z.prettifyError(error) }, 400);
  console.error(error);
  return refused(new Refusal(500, '本地云内部错误'), 500);
}
