import type { ActionsOf } from '@velmor/shared/actions/action';
import type { HostActions } from '@velmor/shared/actions/host-actions';
import { fieldsOf } from '@velmor/shared/is-record';
import type { Logger } from '../base/host-logger.ts';
import type { ActionDispatcher, HandlerOf } from './action-dispatcher.ts';
import { resultOf } from './action-results.ts';

/** The requests that are answered with an `ActionResult`. */
type Requests = {
  [Name in ActionsOf<HostActions, 'request'> as HostActions[Name]['reply'] extends { data: unknown }
    ? Name
    : never]: HostActions[Name];
};

/** A request's parameters under their declared names. A page has sent them, so their contents are unknown. */
type Unchecked<Name extends keyof Requests> = {
  readonly [Field in FieldOf<NonNullable<Requests[Name]['params']>>]?: unknown;
};

/** A field of any form that the parameters can have. */
type FieldOf<Params> = Params extends unknown ? keyof Params : never;

type DataOf<Name extends keyof Requests> = NonNullable<Requests[Name]['reply']['data']>;

/** What a handler gives: the action's data, or nothing when it has none. */
type Outcome<Name extends keyof Requests> = [DataOf<Name>] extends [never] ? unknown : DataOf<Name> | null;

/** Registers a handler. `failure` is what the user reads when an error has no message of its own. */
export type Serve = <Name extends keyof Requests>(
  action: Name,
  failure: string,
  handle: (params: Unchecked<Name>) => Outcome<Name> | Promise<Outcome<Name>>,
) => void;

/**
 * For requests whose handlers check the parameters. What a handler gives becomes the answer's data, and what it throws
 * the answer's message. An error that is no `Refusal` is also logged, under the module's name.
 */
export function serving(actions: ActionDispatcher, module: string, log: Pick<Logger, 'error'>): Serve {
  return (action, failure, handle) => {
    const operation = action.slice(action.indexOf(':') + 1);
    const logFailure = (error: unknown) => log.error(`[${module}] ${operation} error:`, error);
    const handler = (params: unknown) =>
      resultOf<unknown>(() => handle(fieldsOf(params) as never), failure, logFailure);
    // `Serve` has tied the data to the action's name; the compiler cannot follow that through a generic name.
    actions.on<keyof HostActions>(action, handler as HandlerOf<HostActions[keyof HostActions]>);
  };
}
