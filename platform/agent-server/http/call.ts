import type { HttpBindings } from '@hono/node-server';
import type { AgentSession } from '@velmor/shared/agent-server/session';
import type { AgentWorkspace } from '@velmor/shared/agent-server/workspace';
import type { Context, Hono } from 'hono';
import type { ZodType } from 'zod';
import type { WorkFolder } from '../configuration/configuration-contract.ts';
import { folderInside } from '../files/confinement.ts';
import { jsonOf } from '../json-text.ts';
import { Refusal, sessionNotFound } from '../refusal.ts';
import type { SessionStore } from '../store/session-store.ts';

/** Large, because prompts contain their pictures as data URLs. */
export const MAX_BODY_BYTES = 64 * 1024 * 1024;

export interface CallScope {
  Bindings: HttpBindings;
  Variables: {
    /** The call carried the host token. */
    trusted: boolean;
    /** Set for every route with a workspace in its path. */
    workspace: AgentWorkspace;
  };
}

export type Call = Context<CallScope>;
export type Routes = Hono<CallScope>;

/** Reads the JSON body into its record. No body counts as `{}`. */
export async function bodyOf<Body>(call: Call, shape: ZodType<Body>): Promise<Body> {
  const json = jsonOf((await textOf(call)) || '{}');
  if (json === undefined) throw new Refusal('invalid_request', 'The body is not valid JSON');
  const result = shape.safeParse(json);
  if (result.success) return result.data;
  const faults = result.error.issues.slice(0, 5).map(({ path, message }) => `${path.join('.') || 'body'}: ${message}`);
  throw new Refusal('invalid_request', faults.join('; '));
}

/** A whole number, not negative, from the query. */
export function countOf(call: Call, name: string): number | undefined {
  const text = call.req.query(name);
  if (!text) return undefined;
  if (!/^\d{1,15}$/.test(text)) throw new Refusal('invalid_request', `${name} must be a whole number`);
  return Number(text);
}

/** The session of the path. Under another workspace than its own it does not exist: a phone is given only one. */
export function sessionOf(call: Call, store: SessionStore, sessionID = call.req.param('sid') ?? ''): AgentSession {
  const session = store.addressOf(sessionID)?.workspaceID === call.var.workspace.id && store.session(sessionID);
  if (!session) throw sessionNotFound();
  return session;
}

/** The folder that the call wants to work in. A phone's wish arrives unchecked, so this is the only guard. */
export function folderOf(call: Call): WorkFolder {
  const workspace = call.var.workspace.path;
  const wanted = call.req.query('directory') || folderHeaderOf(call);
  return { workspace, run: wanted ? folderInside(workspace, wanted) : workspace };
}

/** Answers with text that is JSON already. */
export function jsonText(call: Call, text: string): Response {
  return call.body(text, 200, { 'Content-Type': 'application/json' });
}

function folderHeaderOf(call: Call): string | undefined {
  const header = call.req.header('x-zarn-directory');
  // Callers send it plain when they can, and then a "%" is part of the name.
  if (!header || /^([/\\]|[a-z]:[/\\])/i.test(header)) return header;
  try {
    return decodeURIComponent(header);
  } catch {
    throw new Refusal('invalid_request', 'The folder header is neither an absolute path nor percent-encoded');
  }
}

async function textOf(call: Call): Promise<string> {
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of call.env.incoming) {
    size += chunk.length;
    // Read a body that is too large to its end, because a client gets no answer if it is cut off while it sends.
    if (size > MAX_BODY_BYTES) chunks.length = 0;
    else chunks.push(chunk);
  }
  if (size > MAX_BODY_BYTES) throw new Refusal('body_too_large', 'The request is larger than 64 MiB');
  return Buffer.concat(chunks).toString();
}
