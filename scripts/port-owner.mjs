import { existsSync, readFileSync } from 'node:fs';

const TABLES = ['/proc/net/tcp', '/proc/net/tcp6'];
const LISTENING = '0A';

/**
 * Whether a program listens on this port of the machine, and no other user's does. A program that listens on all IPv6
 * addresses gets the IPv4 connections too, so both tables count.
 */
export function isPortOfUser(/** @type {number} */ port, user = process.getuid?.()) {
  const suffix = `:${port.toString(16).toUpperCase().padStart(4, '0')}`;
  const owners = TABLES.filter((table) => existsSync(table))
    .flatMap((table) => readFileSync(table, 'utf8').split('\n'))
    .map((line) => line.trim().split(/\s+/))
    .filter(([, address, , state]) => state === LISTENING && address?.endsWith(suffix))
    .map((fields) => Number(fields[7]));
  return owners.length > 0 && owners.every((owner) => owner === user);
}
