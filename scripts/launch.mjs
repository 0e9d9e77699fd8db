// Starts the local cloud and the host. Shared by `npm start` and `npm run dev`.
import { spawn } from 'node:child_process';
import { createPublicKey } from 'node:crypto';
import { once } from 'node:events';
import { existsSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { delimiter, join } from 'node:path';
import { isPortOfUser } from './port-owner.mjs';
import { chromiumFlags, root } from './set-up.mjs';

const LOCAL_CLOUD = join(root, 'platform/cloud/build/velmor-cloud');
const LOCAL_CLOUD_ORIGIN = 'http://127.0.0.1:18610';
const CLOUD_START_LIMIT_MS = 10_000;
const CLOUD_DATA = join(process.env.XDG_DATA_HOME || join(homedir(), '.local/share'), 'velmor-cloud');

/**
 * Starts the local cloud, unless it runs already or `VELMOR_CLOUD_ORIGIN` names other services.
 * @returns {Promise<{ settings: NodeJS.ProcessEnv, renew(): Promise<void>, stop(): void }>} `settings` lead the host to
 * the services. `renew` starts the cloud again if it was started here and its program has changed since.
 */
export async function provideCloud() {
  if (process.env.VELMOR_CLOUD_ORIGIN) return { settings: {}, async renew() {}, stop() {} };
  let cloud = (await answers()) ? undefined : await startCloud();
  if (!cloud) console.log('The local cloud runs already. It prints the sign-in codes in its own terminal.');
  let program = readFileSync(LOCAL_CLOUD, 'utf8');
  return {
    settings: localCloudSettings(),
    async renew() {
      const current = readFileSync(LOCAL_CLOUD, 'utf8');
      if (!cloud || current === program) return;
      program = current;
      console.log('Restarting the local cloud …');
      if (cloud.kill('SIGTERM')) await once(cloud, 'exit');
      cloud = await startCloud();
    },
    stop: () => cloud?.kill('SIGTERM'),
  };
}

/** @param {NodeJS.ProcessEnv} settings The user's own environment takes precedence over these. */
export function startHost(settings) {
  if (process.getuid?.() === 0) console.warn('Running as root: the browser starts without its sandbox.');
  return spawn(process.execPath, [join(root, 'packages/main/main.mjs'), ...process.argv.slice(2)], {
    stdio: 'inherit',
    env: { ...settings, ...process.env, PATH: pathOfUser(), VELMOR_CHROMIUM_FLAGS: chromiumFlags() },
  });
}

/** npm puts the tools of this checkout in front, which the agent would run in place of the user's own. */
function pathOfUser() {
  const folders = (process.env.PATH ?? '').split(delimiter);
  return folders.slice(folders.findLastIndex((folder) => folder.endsWith('node-gyp-bin')) + 1).join(delimiter);
}

async function startCloud() {
  const { port } = new URL(LOCAL_CLOUD_ORIGIN);
  // It prints the sign-in codes, so its output goes to this terminal.
  const cloud = spawn(process.execPath, [LOCAL_CLOUD, '--port', port, '--data', CLOUD_DATA], {
    stdio: ['ignore', 'inherit', 'inherit'],
  });
  const deadline = Date.now() + CLOUD_START_LIMIT_MS;
  while (!(await answers())) {
    if (Date.now() > deadline || cloud.exitCode !== null || cloud.signalCode !== null) {
      console.error(
        `The local cloud did not start on ${LOCAL_CLOUD_ORIGIN}. VELMOR_CLOUD_ORIGIN names another address.`,
      );
      cloud.kill();
      process.exit(1);
    }
    await new Promise((resolve) => setTimeout(resolve, 30));
  }
  return cloud;
}

/** The public key of the local cloud's update feed, as PEM. Undefined before that cloud's first start. */
export function localCloudUpdateKey() {
  const { releaseKey } = localCloudSecrets();
  return releaseKey && createPublicKey(releaseKey).export({ type: 'spki', format: 'pem' }).toString();
}

function localCloudSettings() {
  return {
    VELMOR_CLOUD_ORIGIN: LOCAL_CLOUD_ORIGIN,
    VELMOR_UPDATE_KEY: localCloudUpdateKey(),
    SKILL_API_KEY: process.env.SKILL_API_KEY_FILE ? undefined : localCloudSecrets().hubKey,
  };
}

/**
 * The keys come from the cloud's data folder, which only its owner can read.
 * @returns {{ hubKey?: string, releaseKey?: string }} A cloud that was started with another folder leaves none here.
 */
function localCloudSecrets() {
  const file = join(CLOUD_DATA, 'secrets/cloud.json');
  return existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : {};
}

/** A cloud of another user would see this user's prompts, and could make the agent run commands. */
async function answers() {
  if (!isPortOfUser(Number(new URL(LOCAL_CLOUD_ORIGIN).port))) return false;
  try {
    return (await fetch(`${LOCAL_CLOUD_ORIGIN}/health`, { signal: AbortSignal.timeout(1000) })).ok;
  } catch {
    return false;
  }
}
