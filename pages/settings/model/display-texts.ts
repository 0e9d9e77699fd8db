/** Rounded up to whole cents, so that a last fraction of a cent does not read as nothing. */
export function formatBalance(amount: number): string {
  // 1.1 * 100 is a little more than 110 in binary, which must not count as a further cent.
  return (Math.ceil(Number((amount * 100).toPrecision(15))) / 100).toFixed(2);
}

export function formatUptime(ms: number): string {
  const seconds = Math.floor(ms / 1000);
  if (seconds < 60) return `${seconds}s`;
  const minutes = Math.floor(seconds / 60);
  return minutes < 60 ? `${minutes}m ${seconds % 60}s` : `${Math.floor(minutes / 60)}h ${minutes % 60}m`;
}

export function maskApiKey(key: string | undefined): string {
  if (!key) return '-';
  return key.length > 8 ? `${key.slice(0, 4)}****${key.slice(-4)}` : '****';
}

export function maskPhone(phone: string): string {
  return phone.replace(/(\d{3})\d{4}(\d{4})/, '$1****$2');
}
