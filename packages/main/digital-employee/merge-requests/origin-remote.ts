/** Where the project lies, according to its remote "origin". */
export interface OriginRemote {
  /** In lower case, with its port when it is not the usual one. */
  host: string;
  /** Such as "group/project". */
  project: string;
}

/** Null for an address of another form, "ssh://" included. */
export function parseOriginRemote(address: string): OriginRemote | null {
  const url = address
    .trim()
    .replace(/\/+$/, '')
    .replace(/\.git$/, '');
  return /^https?:\/\//i.test(url) ? fromWebAddress(url) : fromSshAddress(url);
}

/** The address for an error text: without user name, password and token. */
export function remoteForDisplay(address: string): string {
  return address.trim().replace(/^([a-z][a-z0-9+.-]*:\/\/)?.*@/i, '$1');
}

function fromWebAddress(address: string): OriginRemote | null {
  try {
    const { host, pathname } = new URL(address);
    return remote(host, decodeURIComponent(pathname));
  } catch {
    return null;
  }
}

function fromSshAddress(address: string): OriginRemote | null {
  const [, host = '', path = ''] = /^git@([^/:\s]+)[/:](.*)$/.exec(address) ?? [];
  return remote(host.toLowerCase(), path);
}

function remote(host: string, path: string): OriginRemote | null {
  const project = path.replace(/^\/+/, '');
  return host && project ? { host, project } : null;
}
