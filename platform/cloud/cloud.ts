/*
 * Starts the local cloud from the command line: arguments and environment variables become the
 * options of startCloud, and sign-in codes go to the terminal. The ready line appears only once
 * the port is served, so other programs can wait for it. A failure on the way prints one message
 * and exits with 1.
 */
import { resolve } from 'node:path';
import { parseArgs } from 'node:util';
import { startCloud } from './cloud-service.ts';
import type { ModelServerSettings } from './router/connected-model.ts';

const USAGE = 'velmor-cloud --port <port, 0 for a free one> --data <folder> [--test-controls]';

try {
  const { BRANTLE_EMAIL: email, BRANTLE_PASSWORD: password } = process.env;
  const cloud = await startCloud({
    ...readArguments(),
    // The program is built into the folder "build", next to this one.
    published: resolve(import.meta.dirname, '../published'),
    modelServer: readModelServer(),
    consoleLogin: email && password ? { email, password } : undefined,
    announceCode: ({ phone, code }) =>
      console.log(`${phone} 的验证码 / Sign-in code: ${code}（5 分钟内有效 / valid for 5 minutes）`),
  });
  for (const signal of ['SIGINT', 'SIGTERM'] as const) {
    // Handles a signal once; a second one of the same kind gets the default action and ends a
    // shutdown that hangs.
    process.once(signal, () => {
      void cloud.stop().then(() => process.exit(0));
    });
  }
  console.log(`本地云已就绪 / Local cloud ready: ${cloud.origin}`);
} catch (error) {
  console.error(explain(error));
  process.exit(1);
}

function readArguments(): { port: number; data: string; testControls: boolean } {
  const { values } = parseArgs({
    options: { port: { type: 'string' }, data: { type: 'string' }, 'test-controls': { type: 'boolean' } },
  });
  const port = Number(values.port);
  // Number('') is 0, so an empty port must be refused as text, whereas "0" passes.
  if (!values.port || !Number.isInteger(port) || port < 0 || port > 65535 || !values.data) {
    throw new Error(`用法 / Usage: ${USAGE}`);
  }
  return { port, data: resolve(values.data), testControls: values['test-controls'] ?? false };
}

function readModelServer(): ModelServerSettings | undefined {
  const { VELMOR_MODEL_URL: url, VELMOR_MODEL_KEY: key, VELMOR_MODEL_NAME: model } = process.env;
  if (!url) return undefined;
  // Parsing alone is not enough: "localhost:11434" is a valid URL whose scheme is "localhost".
  if (!/^https?:\/\//i.test(url) || !URL.canParse(url)) {
    throw new Error('VELMOR_MODEL_URL 应为这样的地址 / must be an address such as http://127.0.0.1:11434/v1');
  }
  // Paths such as "/models" are appended later, so a final slash would be doubled. An empty model
  // name becomes undefined, because "??" would keep it.
  return { url: url.replace(/\/+$/, ''), key, model: model || undefined };
}

function explain(error: unknown): string {
  if (!(error instanceof Error)) return String(error);
  if ('code' in error && error.code === 'EADDRINUSE') {
    return `端口已被占用，请换一个 / The port is taken, choose another one: ${USAGE}`;
  }
  return error.message;
}
