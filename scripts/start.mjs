// npm start: brings everything that is missing, starts the local cloud and opens the program.
import { spawn } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { chromiumFlags, root, setUp } from './set-up.mjs';

const CLOUD_START_LIMIT_MS = 10_000;
const LOCAL_CLOUD_ORIGIN = 'http://127.0.0.1:18610';

await setUp();

const cloudOrigin = process.env.VELMOR_CLOUD_ORIGIN ?? LOCAL_CLOUD_ORIGIN;
const cloudData = join(process.env.XDG_DATA_HOME || join(homedir(), '.local/share'), 'velmor-cloud');
const cloud = process.env.VELMOR_CLOUD_ORIGIN || (await answers(cloudOrigin)) ? undefined : startCloud();
if (cloud) await cloudReady();
else if (!process.env.VELMOR_CLOUD_ORIGIN)
  console.log('The local cloud is already running. Sign-in codes appear in its terminal.');

if (process.getuid?.() === 0) console.warn('Running as root: the browser starts without its sandbox.');

const host = spawn(process.execPath, [join(root, 'packages/main/main.mjs'), ...process.argv.slice(2)], {
  stdio: 'inherit',
  env: {
    SKILL_API_KEY: localHubKey(),
    ...process.env,
    VELMOR_CLOUD_ORIGIN: cloudOrigin,
    VELMOR_CHROMIUM_FLAGS: chromiumFlags(),
  },
});
for (const signal of /** @type {const} */ (['SIGINT', 'SIGTERM', 'SIGHUP']))
  process.on(signal, () => host.kill(signal));
host.on('exit', (code) => {
  cloud?.kill('SIGTERM');
  process.exitCode = code ?? 1;
});

function startCloud() {
  const port = new URL(cloudOrigin).port;
  const program = join(root, 'platform/cloud/build/velmor-cloud');
  // Its output, which includes the sign-in codes, goes to this terminal.
  return spawn(process.execPath, [program, '--port', port, '--data', cloudData], {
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

/** The hub key from the local cloud's data folder. It is never sent to another cloud, and the user's own key wins. */
function localHubKey() {
  if (process.env.SKILL_API_KEY_FILE || cloudOrigin !== LOCAL_CLOUD_ORIGIN) return undefined;
  const file = join(cloudData, 'secrets/cloud.json');
  // A cloud that was started by hand may use another folder.
  return existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')).hubKey : undefined;
}

/** @param {string} origin */
async function answers(origin) {
  try {
    return (await fetch(`${origin}/health`, { signal: AbortSignal.timeout(1000) })).ok;
  } catch {
    return false;
  }
}
