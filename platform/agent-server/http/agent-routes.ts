/*
 * Connects the calls below "/w/:ws/zarn" with the store, the journal and the runs. A handler
 * checks its body against a shape and looks up the session within the workspace of the path before
 * it passes anything on. Sessions and messages are read from the store and changed through the
 * journal, while prompts, retries, aborts and answers go to the runs of the engine. Since the
 * bearer token alone is enough here, handlers look at `trusted` where the host may do more than a
 * phone.
 */
import type { PromptBody } from '@velmor/shared/agent-server/prompt';
import type { SessionMessage } from '@velmor/shared/agent-server/session';
import * as z from 'zod';
import { Refusal, sessionBusy } from '../refusal.ts';
import { bodyOf, type Call, countOf, folderOf, jsonText, type Routes, sessionOf } from './call.ts';
import type { ServerParts } from './server-parts.ts';

const Model = z.object({ providerID: z.string(), modelID: z.string() });
const Rules = z.array(
  z.object({ permission: z.string(), pattern: z.string(), action: z.enum(['allow', 'ask', 'deny']) }),
);
const SessionChange = z.object({ title: optional(z.string()), permission: optional(Rules) });
/**
 * Keys that are not named here are stripped by zod, so a body cannot slip further fields into the
 * new session.
 */
const NewSession = SessionChange.extend({ source: optional(z.string()), model: optional(Model) });
const Fork = z.object({ messageID: optional(z.string()) });
const Retry = z.object({ attempt: optional(z.number()) });
const PermissionAnswer = z.object({ response: z.enum(['once', 'always', 'reject']) });
const QuestionOwner = z.object({ sessionID: z.string() });
const QuestionAnswer = QuestionOwner.extend({ answers: z.array(z.array(z.string())) });

/**
 * The annotation makes the compiler complain when this shape no longer fits the shared type.
 * `synthetic: false` is read as if it were absent. The address of a file is checked only for how
 * it begins, and `filename` and `mime` may be left out but, unlike the optional fields, not be
 * null.
 */
const Prompt: z.ZodType<PromptBody> = z.object({
  messageID: optional(z.string().min(1).max(200)),
  parts: z
    .array(
      z.discriminatedUnion('type', [
        z.object({
          type: z.literal('text'),
          text: z.string(),
          synthetic: optional(z.boolean().transform((hidden) => hidden || undefined)),
        }),
        z.object({
          type: z.literal('file'),
          url: z.string().regex(/^(file|data|https?|appfile):/i, 'Not an address of a file'),
          filename: z.string().default(''),
          mime: z.string().default('application/octet-stream'),
        }),
        z.object({ type: z.literal('agent'), name: z.string() }),
      ]),
    )
    .min(1),
  model: optional(Model),
  agent: optional(z.string()),
  system: optional(z.string()),
  tools: optional(z.record(z.string(), z.boolean())),
});

/** Working with the agent. A phone reaches these routes too, with the bearer token alone. */
export function addAgentRoutes(routes: Routes, parts: ServerParts): void {
  const agent = routes.basePath('/w/:ws/zarn');
  addConversations(agent, parts);
  addMessages(agent, parts);
  addRuns(agent, parts);
  addRequests(agent, parts);
}

function addConversations(routes: Routes, { store, journal, workspaces }: ServerParts): void {
  // Without a limit in the query, or with an empty one, the store gets undefined.
  routes.get('/session', (call) => call.json(store.list(call.var.workspace.id, { limit: countOf(call, 'limit') })));

  routes.post('/session', async (call) => {
    // The rules are taken out of the rest so that they cannot reach the journal without the check
    // of `trusted` below.
    const { permission, ...wishes } = await bodyOf(call, NewSession);
    // Throws for a folder outside the workspace, before anything is created. Without a wish it is
    // the workspace itself.
    const directory = folderOf(call).run;
    workspaces.requireFolder(call.var.workspace.id);
    const { workspace, trusted } = call.var;
    return call.json(journal.createSession({ ...wishes, workspace, directory, permission: trusted ? permission : [] }));
  });

  routes.get('/session/:sid', (call) => call.json(sessionOf(call, store)));

  routes.patch('/session/:sid', async (call) => {
    const { title, permission } = await bodyOf(call, SessionChange);
    // Undefined leaves the rules as they are, whereas an empty list would be a change. A phone
    // that sends the title "New" and `permission: []` changes only the title.
    const change = { title, permission: call.var.trusted ? permission : undefined };
    return call.json(journal.changeSession(sessionOf(call, store), change));
  });

  routes.post('/session/:sid/fork', async (call) => {
    const { messageID } = await bodyOf(call, Fork);
    return call.json(journal.forkSession(sessionOf(call, store), messageID));
  });

  // An empty `messageID` counts as none. The lookup of the session comes first, so that the
  // changes of another workspace's session cannot be read by its ID.
  routes.get('/session/:sid/diff', (call) =>
    call.json(store.diff(sessionOf(call, store).id, call.req.query('messageID') || undefined)),
  );

  routes.get('/session/:sid/diff/turns', (call) => call.json(store.turnsWithChanges(sessionOf(call, store).id)));
}

function addMessages(routes: Routes, { store, journal }: ServerParts): void {
  // Goes through the session, so a message is found only below a session of this workspace. A
  // wrong session and a wrong message are refused with different codes.
  const messageOf = (call: Call): SessionMessage => {
    const message = store.message(sessionOf(call, store).id, call.req.param('mid') ?? '');
    if (!message) throw new Refusal('message_not_found', 'The message does not exist');
    return message;
  };

  // The store hands over finished JSON, which `call.json` would encode a second time as a string.
  routes.get('/session/:sid/message', (call) =>
    jsonText(call, store.messagesText(sessionOf(call, store).id, { limit: countOf(call, 'limit') })),
  );

  routes.get('/session/:sid/message/:mid', (call) => call.json(messageOf(call)));

  routes.delete('/session/:sid/message/:mid', (call) => {
    const { id, sessionID } = messageOf(call).info;
    // Nothing is awaited between this check and the publishing, so no other call can start a run
    // in between.
    if (store.isBusy(sessionID)) throw sessionBusy();
    journal.publish(sessionID, 'message.removed', { messageID: id });
    return call.body(null, 204);
  });
}

function addRuns(routes: Routes, { store, engine, workspaces }: ServerParts): void {
  routes.post('/session/:sid/prompt_async', async (call) => {
    // The body is checked before the session is looked up, so a faulty prompt for an unknown
    // session is refused as faulty.
    const [prompt, { runs }] = await Promise.all([bodyOf(call, Prompt), engine()]);
    const { id } = sessionOf(call, store);
    // The run uses the session's folder, but a request that names a forbidden folder is still refused.
    folderOf(call);
    workspaces.requireFolder(call.var.workspace.id);
    // The answer has no content: what the run produces has to be read elsewhere, from the messages
    // or the events.
    await runs.prompt(id, prompt, { trusted: call.var.trusted });
    return call.body(null, 204);
  });

  routes.post('/session/:sid/retry', async (call) => {
    const [{ attempt }, { runs }] = await Promise.all([bodyOf(call, Retry), engine()]);
    const { id } = sessionOf(call, store);
    // As with a prompt, the result is not used, but a forbidden folder must still end the call.
    folderOf(call);
    workspaces.requireFolder(call.var.workspace.id);
    return call.json({ result: await runs.retry(id, attempt) });
  });

  // Does not ask for the folder of the workspace, unlike prompt and retry, so a run can be stopped
  // even when the folder is gone.
  routes.post('/session/:sid/abort', async (call) => {
    const { runs } = await engine();
    await runs.abort(sessionOf(call, store).id);
    return call.json(true);
  });
}

/** The requests that a run waits for. */
function addRequests(routes: Routes, { store, engine }: ServerParts): void {
  routes.post('/session/:sid/permissions/:pid', async (call) => {
    const [{ response }, { runs }] = await Promise.all([bodyOf(call, PermissionAnswer), engine()]);
    runs.answerPermission(sessionOf(call, store).id, call.req.param('pid'), response);
    return call.json(true);
  });

  routes.get('/question', async (call) => {
    const { runs } = await engine();
    // Lists the questions of the whole workspace unless the query names a session. An empty name
    // counts as none.
    return call.json(runs.openQuestions(call.var.workspace.id, call.req.query('sessionID') || undefined));
  });

  routes.post('/question/:qid/reply', async (call) => {
    const [{ sessionID, answers }, { runs }] = await Promise.all([bodyOf(call, QuestionAnswer), engine()]);
    // The path holds only the question, so the session comes from the body. It passes the same
    // workspace check as one from a path.
    runs.answerQuestion(sessionOf(call, store, sessionID).id, call.req.param('qid'), answers);
    return call.json(true);
  });

  routes.post('/question/:qid/reject', async (call) => {
    const [{ sessionID }, { runs }] = await Promise.all([bodyOf(call, QuestionOwner), engine()]);
    runs.rejectQuestion(sessionOf(call, store, sessionID).id, call.req.param('qid'));
    return call.json(true);
  });
}

/** Callers leave out what they have no value for, or send null. */
function optional<Shape extends z.ZodType>(shape: Shape) {
  // `{ title: null }` and `{}` both give an undefined title. The outer `optional` is what allows
  // the key to be missing, and the transform turns null into undefined.
  return shape
    .nullable()
    .transform((value) => value ?? undefined)
    .optional();
}
