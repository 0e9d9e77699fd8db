const MAX_VALUE_LENGTH = 2048;
const LOOPBACK_HOSTS = ['localhost', '127.0.0.1', '[::1]'];

/** A text that cannot end a header, an argument or a variable early. */
export function isSingleLine(value: unknown): value is string {
  return typeof value === 'string' && !/[\0\r\n]/.test(value);
}

export function isBoundedLine(value: unknown): value is string {
  return isSingleLine(value) && value.length <= MAX_VALUE_LENGTH;
}

export function isFilledLine(value: unknown): value is string {
  return isBoundedLine(value) && value.trim() !== '';
}

export function isMcpName(name: unknown): name is string {
  return typeof name === 'string' && /^[\w.][\w.-]{0,127}$/.test(name);
}

/** Whether a credential may be sent there: HTTPS, or plain HTTP that does not leave the machine. */
export function isProtectedUrl({ protocol, hostname }: URL): boolean {
  return protocol === 'https:' || (protocol === 'http:' && LOOPBACK_HOSTS.includes(hostname));
}
