import type { AppPage, PageChannel, PageMessage, ShellWindow } from '@velmor/desktop-shell';
import type { ActionsOf, ParamsOf, PlainRequest, ReplyOf, Send } from '@velmor/shared/actions/action';
import type { HostActions, PageMessages } from '@velmor/shared/actions/host-actions';
import { fieldsOf } from '@velmor/shared/is-record';
import { sendToPage } from './page-addressing.ts';

/** Where a sent action came from, and the way back to exactly that page. */
export interface ActionEvent {
  readonly page: AppPage;
  readonly window: ShellWindow;
  reply<Name extends keyof PageMessages>(action: Name, params: PageMessages[Name]): void;
}

/** What a handler of an action looks like: one that is only sent gets `{params, event}`, a request its bare params. */
export type HandlerOf<Entry> =
  Entry extends Send<infer Params>
    ? (argument: { params: Params; event: ActionEvent }) => unknown
    : Entry extends PlainRequest<infer Params, infer Reply>
      ? (params: Params) => Reply | Promise<Reply>
      : never;

type AnyHandler = (argument: unknown) => unknown;

/**
 * Runs the actions that the pages request. The modules register their handlers here, under the names of the actions.
 */
export class ActionDispatcher {
  private readonly handlers = new Map<string, AnyHandler[]>();

  /** Appends a handler. Handlers stay for the life of the process. */
  on<Name extends keyof HostActions>(action: Name, handler: HandlerOf<HostActions[Name]>): void {
    // `HostActions` is the only place that knows how name and parameters belong together.
    this.handlers.set(action, [...(this.handlers.get(action) ?? []), handler as AnyHandler]);
  }

  /** Starts every handler, one after another in this turn, and waits for none. */
  emit<Name extends ActionsOf<HostActions, 'send'>>(
    action: Name,
    argument: { params?: HostActions[Name]['params']; event: ActionEvent },
  ): void {
    // A handler that fails later ends in the host's crash log, like any other forgotten failure.
    for (const handler of this.handlers.get(action) ?? []) void handler(argument);
  }

  /** Runs the handlers strictly one after another; the first failure ends the request. */
  async emitWithReturn<Name extends ActionsOf<HostActions, 'request'>>(
    action: Name,
    ...[params]: ParamsOf<HostActions[Name]>
  ): Promise<ReplyOf<HostActions[Name]>[]> {
    const replies: unknown[] = [];
    for (const handler of this.handlers.get(action) ?? []) replies.push(await handler(params));
    return replies as ReplyOf<HostActions[Name]>[];
  }
}

/** Connects the dispatcher to the pages. Called once, before the first page can send. */
export function attachActionDispatcher(actions: ActionDispatcher, pages: PageChannel): void {
  pages.onMessage('sendToHost', (message) => {
    const { action, params } = readActionMessage(message.data);
    actions.emit(action as ActionsOf<HostActions, 'send'>, { params, event: eventOf(message) });
  });
  pages.handleRequests('requestToHost', (data) => {
    const { action, params } = readActionMessage(data);
    return actions.emitWithReturn(action as ActionsOf<HostActions, 'request'>, params);
  });
}

function eventOf({ page, window }: PageMessage): ActionEvent {
  return { page, window, reply: (action, params) => sendToPage(page, action, params) };
}

/** Reads a page's message. Any text is accepted as the name, because an unknown name has no handler. */
function readActionMessage(data: unknown): { action: string; params: never } {
  const { action, params } = fieldsOf(data);
  return { action: String(action), params: params as never };
}
