import type { LogActions } from './log.ts';
import type { WindowActions, WindowMessages } from './window.ts';

/**
 * Every action that a page can ask of the host, by name. A domain declares its actions in a file of its own in this
 * folder and joins this list.
 */
export interface HostActions extends WindowActions, LogActions {}

/** Every message that the host sends to its pages, with its parameters. */
export interface PageMessages extends WindowMessages {}
