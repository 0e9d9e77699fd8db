import { fieldsOf } from '@velmor/shared/is-record';
import { messageOf } from '../base/error-message.ts';
import { rendererLogger } from './page-logger.ts';

/*
 * What the user has written and not sent yet, in the page's storage: it survives a reload, a restart and a sign-out. It
 * belongs to the user who wrote it, and is deleted when another one signs in.
 */

const OWNER_KEY = 'velmor.unsent-owner';
const PREFIX = 'velmor.unsent.';
/** The texts of deleted sessions stay behind, so the oldest ones have to go at some time. */
const MAX_TEXTS = 200;

/** Call before the views of a signed-in user are shown. Returns false when it has deleted the texts of another user. */
export function claimUnsentTexts(user: string): boolean {
  const owner = localStorage.getItem(OWNER_KEY);
  if (owner !== user) deleteTexts(0);
  else deleteTexts(MAX_TEXTS);
  localStorage.setItem(OWNER_KEY, user);
  return owner === null || owner === user;
}

/** Null removes the value. */
export function writeUnsentText(name: string, value: unknown): void {
  if (localStorage.getItem(OWNER_KEY) === null) return;
  try {
    if (value === null) localStorage.removeItem(PREFIX + name);
    else localStorage.setItem(PREFIX + name, JSON.stringify({ changedAt: Date.now(), value }));
  } catch (error) {
    // The storage is full. The text is still in the page.
    rendererLogger.warn('[UnsentTexts] A text could not be stored:', messageOf(error));
  }
}

export function readUnsentText(name: string): unknown {
  return read(PREFIX + name).value;
}

/** The stored values whose names begin like this, by the rest of the name. */
export function readUnsentTexts(beginning: string): Map<string, unknown> {
  const start = PREFIX + beginning;
  const keys = storedKeys().filter((key) => key.startsWith(start));
  return new Map(keys.map((key) => [key.slice(start.length), read(key).value]));
}

/** The ends of all names, behind the last dot. Those of a session's texts end in its id. */
export function unsentTextIds(): Set<string> {
  return new Set(storedKeys().map((key) => key.slice(key.lastIndexOf('.') + 1)));
}

function deleteTexts(kept: number): void {
  const age = (key: string) => Number(read(key).changedAt) || 0;
  const keys = storedKeys();
  if (keys.length <= kept) return;
  for (const key of keys.sort((a, b) => age(b) - age(a)).slice(kept)) localStorage.removeItem(key);
}

function storedKeys(): string[] {
  return Object.keys(localStorage).filter((key) => key.startsWith(PREFIX));
}

function read(key: string): Record<string, unknown> {
  try {
    return fieldsOf(JSON.parse(localStorage.getItem(key) ?? 'null'));
  } catch {
    return {};
  }
}
