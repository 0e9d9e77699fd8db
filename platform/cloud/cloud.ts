import { resolve } from 'node:path';
import { parseArgs } from 'node:util';
import { startCloud } from './cloud-service.ts';

const USAGE = 'velmor-cloud --port <port, 0 for a free one> --data <folder>';

try {
  const { port, data } = readArguments();
  const cloud = await startCloud({
    port,
    data,
    modelServer: process.env.VELMOR_MODEL_URL
      ? {
          url: process.env.VELMOR_MODEL_URL.replace(/\/+$/, ''),
          key: process.env.VELMOR_MODEL_KEY,
          model: process.env.VELMOR_MODEL_NAME,
        }
      : undefined,
    announceCode: ({ phone, code }) =>
      console.log(`${phone} 的验证码 / Sign-in code: ${code}（5 分钟内有效 / valid for 5 minutes）`),
  });
  console.log(`本地云已就绪 / Local cloud ready: ${cloud.origin}`);
  for (const signal of ['SIGINT', 'SIGTERM'] as const) {
    process.once(signal, () => {
      void cloud.stop().then(() => process.exit(0));
    });
  }
} catch (error) {
  console.error(explain(error));
  process.exit(1);
}

function readArguments(): { port: number; data: string } {
  const { values } = parseArgs({ options: { port: { type: 'string' }, data: { type: 'string' } } });
  const port = Number(values.port);
  if (!values.port || !Number.isInteger(port) || port < 0 || port > 65535 || !values.data) {
    throw new Error(`用法 / Usage: ${USAGE}`);
  }
  return { port, data: resolve(values.data) };
}

function explain(error: unknown): string {
  if (!(error instanceof Error)) return String(error);
  if ('code' in error && error.code === 'EADDRINUSE') {
    return `端口已被占用，请换一个 / The port is taken, choose another one: ${USAGE}`;
  }
  return error.message;
}
