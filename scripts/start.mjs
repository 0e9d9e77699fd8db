// npm start: brings everything that is missing, starts the local cloud and opens the program.
import { spawn } from 'node:child_process';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { chromiumFlags, root, setUp } from './set-up.mjs';

const CLOUD_START_LIMIT_MS = 10_000;

await setUp();

const cloudOrigin = process.env.VELMOR_CLOUD_ORIGIN ?? 'http://127.0.0.1:18610';
const cloud = process.env.VELMOR_CLOUD_ORIGIN || (await answers(cloudOrigin)) ? undefined : startCloud();
if (cloud) await cloudReady();
else if (!process.env.VELMOR_CLOUD_ORIGIN) console.log(`The local cloud runs already. Its codes: ${cloudOrigin}/sms`);

if (process.getuid?.() === 0) console.warn('Running as root: the browser starts without its sandbox.');

const host = spawn(process.execPath, [join(root, 'packages/main/main.mjs'), ...process.argv.slice(2)], {
  stdio: 'inherit',
  env: {
    SKILL_API_KEY: await localHubKey(),
    ...process.env,
    VELMOR_CLOUD_ORIGIN: cloudOrigin,
    VELMOR_CHROMIUM_FLAGS: chromiumFlags(),
  },
});
for (const signal of /** @type {const} */ (['SIGINT', 'SIGTERM'])) process.on(signal, () => host.kill(signal));
host.on('exit', (code) => {
  cloud?.kill('SIGTERM');
  process.exitCode = code ?? 1;
});

function startCloud() {
  const data = join(process.env.XDG_DATA_HOME || join(homedir(), '.local/share'), 'velmor-cloud');
  const port = new URL(cloudOrigin).port;
  const program = join(root, 'platform/cloud/build/velmor-cloud');
  // Its lines, the SMS codes among them, belong to the person at this terminal.
  return spawn(process.execPath, [program, '--port', port, '--data', data], {
    stdio: ['ignore', 'inherit', 'inherit'],
  });
}

async function cloudReady() {
  const deadline = Date.now() + CLOUD_START_LIMIT_MS;
  while (!(await answers(cloudOrigin))) {
    if (Date.now() > deadline || cloud?.exitCode !== null) {
      console.error(`The local cloud did not start on ${cloudOrigin}. VELMOR_CLOUD_ORIGIN names another address.`);
      cloud?.kill();
      process.exit(1);
    }
    await new Promise((resolve) => setTimeout(resolve, 30));
  }
}

/** The key of the local cloud's hub. Real services hand out none, and a key of the user's own stands over it. */
async function localHubKey() {
  if (process.env.SKILL_API_KEY_FILE || !cloudOrigin.startsWith('http:')) return undefined;
  try {
    const asking = { headers: { 'X-Velmor-Dev': '1' }, signal: AbortSignal.timeout(1000) };
    const answer = await fetch(`${cloudOrigin}/__dev/hub-key`, asking);
    return /** @type {{ apiKey?: string }} */ (await answer.json()).apiKey;
  } catch {
    return undefined;
  }
}

/** @param {string} origin */
async function answers(origin) {
  try {
    return (await fetch(`${origin}/health`, { signal: AbortSignal.timeout(1000) })).ok;
  } catch {
    return false;
  }
}
