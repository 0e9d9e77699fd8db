/*
 * Looks up an app's package in the release manifest and downloads it with verification. The lookup
 * accepts exactly one entry for the target and checks each field before returning it, so the
 * download can use the address, size and digest as they are. Both requests refuse redirects and
 * combine the caller's signal with a time limit. A failed download may leave a partial file, which
 * the caller has to remove.
 */
import { createHash } from 'node:crypto';
import { createWriteStream } from 'node:fs';
import { pipeline } from 'node:stream/promises';
import { fieldsOf } from '@velmor/shared/is-record';
import { firstText, jsonOf } from '../../core/base/json-texts.ts';
import { type OfficeApp, officeApps, withTimeout } from './office-apps.ts';

const MANIFEST_LIMIT_MS = 15_000;
const DOWNLOAD_LIMIT_MS = 300_000;
/**
 * Bounds the size in the manifest, and also the download when the manifest gives none.
 */
const MAX_PACKAGE_BYTES = 512 * 1024 * 1024;
/**
 * A URL's hostname keeps the brackets around an IPv6 address.
 */
const LOOPBACK = /^(localhost|127(\.\d+){3}|\[::1\])$/;

/**
 * The field names are also those of the manifest, because entries are matched by comparing each
 * field of the target.
 */
export interface PackageTarget {
  app: OfficeApp;
  platform: 'windows' | 'linux' | 'macos';
  arch: string;
  format: 'msi' | 'deb' | 'rpm' | 'dmg';
}

export interface OfficePackage {
  filename: string;
  version: string;
  url: string;
  sha256: string;
  size?: number;
}

/** The one entry of the release manifest that fits this machine. */
export async function fetchOfficeReleasePackage(
  updateOrigin: string,
  target: PackageTarget,
  signal: AbortSignal,
): Promise<OfficePackage> {
  if (target.arch !== 'arm64' && target.arch !== 'x64') throw new Error('此架构暂无 Quenby 安装包。');
  // The leading slash discards any path of the origin. The trailing one makes latest.json resolve
  // inside the folder, and lets packageOf use the address as a prefix.
  const folder = new URL('/release/quenby/', updateOrigin);
  // The package is installed with superuser rights, and its digest comes from the same server.
  if (folder.protocol !== 'https:' && !LOOPBACK.test(folder.hostname)) throw new Error('更新服务器必须使用 https。');

  // A redirect could lead to a host that has not passed the https check.
  const response = await fetch(new URL('latest.json', folder), {
    headers: { 'Cache-Control': 'no-cache' },
    redirect: 'error',
    signal: withTimeout(signal, MANIFEST_LIMIT_MS),
  });
  const { schemaVersion, packages } = fieldsOf(jsonOf(await response.text()));
  if (!response.ok) throw new Error(`读取 Quenby 发布清单失败（HTTP ${response.status}）。`);
  if (schemaVersion !== 1 || !Array.isArray(packages)) throw new Error('Quenby 发布清单格式无效或版本不受支持。');
  // A second match is an error, since nothing tells which of the two is right.
  const [entry, duplicate] = packages
    .map(fieldsOf)
    .filter((each) => Object.entries(target).every(([field, value]) => each[field] === value));
  if (!entry) throw new Error(`发布清单中没有适用于此系统和架构的 ${officeApps[target.app]} 安装包。`);
  if (duplicate) throw new Error('Quenby 发布清单中有重复的安装包条目。');
  return packageOf(entry, folder, target);
}

/** Streams the package into a new file, and fails unless its size and digest are those of the manifest. */
export async function downloadOfficePackage(
  { url, size, sha256 }: OfficePackage,
  targetPath: string,
  signal: AbortSignal,
): Promise<void> {
  const response = await fetch(url, { redirect: 'error', signal: withTimeout(signal, DOWNLOAD_LIMIT_MS) });
  if (!response.ok || !response.body) {
    // An unread body would keep its connection busy.
    await response.body?.cancel();
    throw new Error(`下载 Quenby 安装包失败（HTTP ${response.status}）。`);
  }
  const hash = createHash('sha256');
  let received = 0;
  // Counts and hashes each chunk before passing it on, so a chunk that exceeds the limit never
  // reaches the file.
  async function* counted(chunks: AsyncIterable<Uint8Array>) {
    for await (const chunk of chunks) {
      received += chunk.length;
      if (received > (size ?? MAX_PACKAGE_BYTES)) throw new Error('Quenby 安装包超出预期大小。');
      hash.update(chunk);
      yield chunk;
    }
  }
  // The "wx" flag fails if the file already exists, and the mode lets only the owner read and
  // write it.
  await pipeline(counted(response.body), createWriteStream(targetPath, { flags: 'wx', mode: 0o600 }));
  // Only a body that is too short gets this far, as a longer one has failed while streaming.
  if (size !== undefined && received !== size) throw new Error('Quenby 安装包大小与发布清单不符。');
  if (hash.digest('hex') !== sha256) throw new Error('Quenby 安装包 SHA-256 校验失败。');
}

function packageOf(entry: Record<string, unknown>, folder: URL, { app, format }: PackageTarget): OfficePackage {
  // The version has to reappear in the file name: with 1.2.3, fennor-1.2.3-x64.deb passes, and
  // with 1.2.4 it does not.
  const version = firstText(entry.version);
  const sha256 = firstText(entry.sha256).toLowerCase();
  const address = firstText(entry.url);
  // Parsing resolves ".." first, so the prefix test below sees the address that would really be
  // requested.
  const url = URL.canParse(address) ? new URL(address).href : '';
  // Leaves no room for another origin, credentials, a subfolder, a query or a fragment.
  const filename = url.startsWith(folder.href) ? url.slice(folder.href.length) : '';
  // A missing size is allowed. One that is not an integer becomes 0, which the range check
  // rejects.
  const size = entry.size === undefined ? undefined : Number.isInteger(entry.size) ? Number(entry.size) : 0;
  const isValid =
    /^\d+\.\d+\.\d+(-[\w.-]+)?$/.test(version) &&
    /^[\w.-]+$/.test(filename) &&
    filename.startsWith(`${app}-${version}-`) &&
    filename.endsWith(`.${format}`) &&
    /^[0-9a-f]{64}$/.test(sha256) &&
    (size === undefined || (size >= 1 && size <= MAX_PACKAGE_BYTES));
  if (!isValid) throw new Error('Quenby 发布清单中的安装包版本、地址或校验信息无效。');
  return { filename, version, url, sha256, size };
}
