/*
 * Remembers which permissions the user has granted for good in each folder, and emits `match` when
 * a new request is covered by them. `addRule` stores each permission and pattern as one text;
 * `read` builds the same texts from a `permission.asked` event and lets `isAlwaysAllowed` decide.
 * Answering the request is left to the listener. Stopping the store keeps the rules, since it
 * doesn't override `forgetServer`.
 */
import { basename } from 'node:path';
import { isAlwaysAllowed } from '@velmor/shared/agent-server/permission';
import { firstText, textsOf } from '../../core/base/json-texts.ts';
import type { HostEvent } from './event-dispatcher.ts';
import { EventReader } from './event-reader.ts';

export interface AlwaysAllowRule {
  permissionType: string;
  pattern: string;
}

/** A request that a rule of the user already allows. */
export interface CoveredRequest {
  directory: string;
  sessionID: string;
  requestID: string;
  permissionType: string;
  /**
   * As the request sent them, so the list can be empty even though the rule that matched was "*".
   */
  patterns: string[];
}

/** The user's "always" answers, by folder. They survive a restart of the agent server, but not one of the host. */
export class AlwaysAllowStore extends EventReader<{ match: [CoveredRequest] }> {
  protected readonly tag = 'AlwaysAllowStore';
  private readonly keys = new Map<string, Set<string>>();

  addRule(directory: string, permission: string, patterns: string[]): void {
    // An event without a known folder has the directory "", so a rule stored under "" would cover
    // requests from unknown folders.
    if (!directory || !permission) return;
    const known = this.keys.get(directory) ?? new Set();
    this.keys.set(directory, known);
    // With the permission "edit", an empty list stores "edit:*", and ["a.ts", "b.ts"] stores
    // "edit:a.ts" and "edit:b.ts". Known keys are added again without effect or log line.
    for (const key of whole(patterns).map((pattern) => keyOf(permission, pattern))) {
      if (!known.has(key)) this.log.info(`[AlwaysAllowStore] +rule ${basename(directory)} ${key}`);
      known.add(key);
    }
  }

  clearDirectory(directory: string): void {
    const count = this.keys.get(directory)?.size;
    this.keys.delete(directory);
    if (count) this.log.info(`[AlwaysAllowStore] clear ${basename(directory)}: ${count} rules`);
  }

  listByDirectory(directory: string): AlwaysAllowRule[] {
    return [...(this.keys.get(directory) ?? [])].map((key) => {
      // Splits at the first colon, so a pattern may contain colons: "bash:npm run a:b" gives
      // "bash" and "npm run a:b". A permission must not contain one.
      const colon = key.indexOf(':');
      return { permissionType: key.slice(0, colon), pattern: key.slice(colon + 1) };
    });
  }

  protected summary(): string {
    return `tracked dirs=${this.keys.size}`;
  }

  protected read({ type, directory, sessionID, requestID, properties }: HostEvent): void {
    if (type !== 'permission.asked' || !sessionID || !requestID) return;
    const permissionType = firstText(properties.permission);
    const patterns = textsOf(properties.patterns);
    // `firstText` gives "" for a missing text; this turns it into `undefined`, so that absence
    // isn't taken for an empty pattern.
    const checkoutPattern = firstText(properties.checkoutPattern) || undefined;
    // The folder must match exactly: rules of a parent folder don't apply. Without rules for it,
    // `isRemembered` answers false.
    const known = this.keys.get(directory);
    const isRemembered = (permission: string, pattern: string) => known?.has(keyOf(permission, pattern)) ?? false;
    const request = { permission: permissionType, patterns: whole(patterns), checkoutPattern };
    if (!isAlwaysAllowed(request, isRemembered)) return;
    const keys = request.patterns.map((pattern) => keyOf(permissionType, pattern));
    this.log.info(`[AlwaysAllowStore] hit ${basename(directory)} ${keys.join(', ')} (request=${requestID})`);
    this.emit('match', { directory, sessionID, requestID, permissionType, patterns });
  }
}

/** A request without patterns has the one text "*". It is no wildcard: patterns are compared as texts. */
function whole(patterns: string[]): string[] {
  return patterns.length > 0 ? patterns : ['*'];
}

function keyOf(permission: string, pattern: string): string {
  return `${permission}:${pattern}`;
}
