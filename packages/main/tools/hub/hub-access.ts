/*
 * Finds the root address and the key for requests to the hub, from the environment and the
 * installation's folders. The address is reduced to its origin before the fixed path is added.
 * Both lookups throw a message for the user when nothing usable is found.
 */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { type Installation, resolveResourcesDir } from '../../core/base/resource-folders.ts';
import { hubAddress } from '../../core/base/service-origins.ts';

const API_PATH = '/api/velmor/v1';
const KEY_FILE = 'ostrel-api-key.txt';
/**
 * `URL` keeps the brackets around an IPv6 host name.
 */
const LOOPBACK_HOSTS = ['localhost', '127.0.0.1', '[::1]'];

/** The root of the hub's API. The key travels with every request, so plain HTTP is allowed on this machine only. */
export function ostrelBaseUrl(env: NodeJS.ProcessEnv = process.env): string {
  const address = hubAddress(env).trim().replace(/\/+$/, '');
  const url = new URL(address.toLowerCase().endsWith(API_PATH) ? address.slice(0, -API_PATH.length) : address);
  const secure = url.protocol === 'https:' || (url.protocol === 'http:' && LOOPBACK_HOSTS.includes(url.hostname));
  // The result keeps the origin alone, so anything beyond it is refused instead of being dropped
  // silently.
  if (!secure || url.username || url.password || url.search || url.hash || url.pathname !== '/') {
    throw new Error('技能市场地址必须为 HTTPS origin 或本机开发地址');
  }
  return url.origin + API_PATH;
}

/** The first key file that exists decides, even an empty one. */
export function ostrelApiKey(installation: Installation, env: NodeJS.ProcessEnv = process.env): string {
  const given = env.SKILL_API_KEY?.trim();
  if (given) return given;
  const file = keyFiles(installation, env).find((path) => existsSync(path));
  const key = file && readFileSync(file, 'utf8').trim();
  if (!key) throw new Error('技能市场未配置 API Key，请联系管理员');
  return key;
}

function keyFiles(installation: Installation, env: NodeJS.ProcessEnv): string[] {
  // A file named by the variable replaces both usual places, with no fallback to them.
  if (env.SKILL_API_KEY_FILE) return [env.SKILL_API_KEY_FILE];
  const { packaged, paths } = installation;
  const shipped = packaged
    ? join(resolveResourcesDir(installation), KEY_FILE)
    : join(paths.app, '.local', 'desktop-api-key.txt');
  return [join(paths.userData, KEY_FILE), shipped];
}
