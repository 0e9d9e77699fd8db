import type { ActionResult } from '../action-message.ts';

/** An action that a page only sends. Its handler also learns which page sent it. */
export interface Send<Params = undefined> {
  form: 'send';
  params: Params;
}

/** An action that a page waits for: the host answers an `ActionResult` with this data. */
export interface Request<Params = undefined, Data = null> {
  form: 'request';
  params: Params;
  reply: ActionResult<Data>;
}

/** A request whose answer has its own type. */
export interface PlainRequest<Params, Reply> {
  form: 'request';
  params: Params;
  reply: Reply;
}

/** The names of those actions in a table that have the given form. */
export type ActionsOf<Table, Form extends 'send' | 'request'> = {
  [Name in keyof Table]: Table[Name] extends { form: Form } ? Name : never;
}[keyof Table] &
  string;

/** The arguments after an action's name: none when the action takes no parameters. */
export type ParamsOf<Entry> = Entry extends { params: infer Params }
  ? undefined extends Params
    ? [params?: Params]
    : [params: Params]
  : never;

export type ReplyOf<Entry> = Entry extends { reply: infer Reply } ? Reply : never;
