/**
 * Explains to the user why a `fetch` failed. The error's own message is left out, because it may quote a header or an
 * address with its token.
 */
export function requestFailure(error: unknown, service: string, limitMs: number): string {
  const { name, cause } = error instanceof Error ? error : new Error();
  if (name === 'TimeoutError') return `${service} 在 ${limitMs / 1000} 秒内没有完成回应`;
  const code = (cause as NodeJS.ErrnoException | undefined)?.code;
  return `无法连接${service}${code ? `（${code}）` : ''}`;
}
