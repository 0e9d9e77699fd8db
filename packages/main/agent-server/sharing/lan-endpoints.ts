import { networkInterfaces } from 'node:os';
import type { LanEndpoint } from '@velmor/shared/actions/halden';

/** The machine's IPv4 addresses on its networks. Link-local ones are left out: a phone cannot use them. */
export function lanEndpoints(port: number, interfaces = networkInterfaces()): LanEndpoint[] {
  return Object.values(interfaces)
    .flatMap((addresses) => addresses ?? [])
    .filter(({ family, internal, address }) => family === 'IPv4' && !internal && !address.startsWith('169.254.'))
    .map(({ address }) => ({ ip: address, port }));
}
