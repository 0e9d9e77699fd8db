import { isUtf8 } from 'node:buffer';
import { isRecord } from '@velmor/shared/is-record';
import validVersion from 'semver/functions/valid.js';

export const PROFILE = 'zarn-v1';
export const MANIFEST_FILE = 'manifest.json';

const MAX_VERSION_LENGTH = 128;
const MAX_PATH_LENGTH = 200;
const DEVICE_NAME = /^(con|prn|aux|nul|com[1-9]|lpt[1-9])(\.|$)/i;
const ARCHIVE_NAME = /\.(zip|tar|gz|tgz|bz2|xz|7z|rar)$/i;
/** The first bytes of zip and gzip, in hex. */
const ARCHIVE_SIGNATURE = /^(504b0304|1f8b)/;

/** Refuses a team package unless the condition holds. */
export function demand(condition: unknown, reason: string): asserts condition {
  if (!condition) throw invalidPackage(reason);
}

export function invalidPackage(reason: string): Error {
  return new Error(`Agent ZIP 无效：${reason}`);
}

export function isSlug(value: unknown): value is string {
  return typeof value === 'string' && /^[a-z][a-z0-9-]{1,63}$/.test(value);
}

/** A semantic version in any spelling. It becomes the name of a folder. */
export function isResourceVersion(value: unknown): value is string {
  return (
    typeof value === 'string' &&
    value.length <= MAX_VERSION_LENGTH &&
    !/[/\\]/.test(value) &&
    validVersion(value) !== null
  );
}

/** A semantic version in its normal form. */
export function isExactVersion(value: unknown): value is string {
  return isResourceVersion(value) && validVersion(value) === value;
}

export function isLowerSha256(value: unknown): value is string {
  return typeof value === 'string' && /^[0-9a-f]{64}$/.test(value);
}

export function exactFields<Key extends string>(value: unknown, keys: readonly Key[]): Record<Key, unknown> {
  demand(isRecord(value), '对象格式错误');
  demand(
    Object.keys(value).length === keys.length && keys.every((key) => Object.hasOwn(value, key)),
    '字段缺失或存在未知字段',
  );
  return value;
}

/** JSON with sorted keys: equal values give equal texts. */
export function canonicalJson(value: unknown): string {
  return JSON.stringify(value, (_key, item: unknown) =>
    isRecord(item) ? Object.fromEntries(Object.entries(item).sort(([a], [b]) => (a < b ? -1 : 1))) : item,
  );
}

export function isSameJson(a: unknown, b: unknown): boolean {
  return canonicalJson(a) === canonicalJson(b);
}

/** A path that stays inside the package and means the same on every system. */
export function checkPackagePath(path: unknown): string {
  const safe =
    typeof path === 'string' &&
    path.length <= MAX_PATH_LENGTH &&
    path.split('/').every((segment) => /^[\w.-]*[\w-]$/.test(segment) && !DEVICE_NAME.test(segment));
  demand(safe, `不安全路径：${path}`);
  demand(!ARCHIVE_NAME.test(path), '不允许嵌套归档');
  return path;
}

export function decodePackageText(bytes: Buffer, path: string): string {
  demand(!bytes.includes(0) && !ARCHIVE_SIGNATURE.test(bytes.toString('hex', 0, 4)), `不接受二进制或嵌套归档：${path}`);
  demand(isUtf8(bytes), `文件必须是 UTF-8 文本：${path}`);
  return new TextDecoder().decode(bytes);
}

/** Whether a new path would be an existing file, lie below one, or be the folder of one, in any letter case. */
export function clashes(path: string, others: Iterable<string>): boolean {
  const own = `${path.toLowerCase()}/`;
  return [...others]
    .map((other) => `${other.toLowerCase()}/`)
    .some((other) => own.startsWith(other) || other.startsWith(own));
}
