import type { AccountActions, AccountMessages } from './account.ts';
import type { LogActions } from './log.ts';
import type { WindowActions, WindowMessages } from './window.ts';

/**
 * Every action that a page can ask of the host, by name. A domain declares its actions in a file of its own in this
 * folder and joins this list. The file is named after the prefix of the domain's actions: "cron.ts" holds those that
 * begin with "cron:", "digital-employee.ts" those that begin with "digitalEmployee:".
 */
export interface HostActions extends WindowActions, LogActions, AccountActions {}

/** Every message that the host sends to its pages, with its parameters. */
export interface PageMessages extends WindowMessages, AccountMessages {}
