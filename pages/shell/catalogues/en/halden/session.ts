/*
 * Words the controls of the message queue and turns failures of a run into advice the user can
 * follow. The err entries separate causes by remedy: recharge, wait, fix the key or proxy, shorten
 * the context, or pick another model. A second catalogue one folder up also exports the name
 * session, so an import must take the right path.
 */
import type { Translated } from '../../translated.ts';
import type { session as zh } from '../../zh/halden/session.ts';

/**
 * errOutputLimit is a template literal only because its text has both an apostrophe and double
 * quotes; nothing is substituted in it.
 */
export const session: Translated<typeof zh> = {
  collapseQueue: 'Collapse queue',
  expandQueue: 'Expand queue',
  closeQueue: 'Close queue panel',
  dragToSort: 'Drag to reorder',
  sendNow: 'Send now',
  editMessage: 'Edit message...',
  abort: 'session abort',
  errInsufficientBalance: 'API balance insufficient. Please recharge first.',
  errRateLimit: 'Rate limit reached. Please try again later.',
  errEmptyUsage: 'Model service issue. Please retry.',
  errUnauthorized: 'API key invalid or expired. Please check configuration.',
  errModelNotFound: 'Model not found or no access. Please check model configuration.',
  errContextLength: 'Context too long. Please clear the conversation or start a new session.',
  errTooManyTools: 'Too many tools for this model. Uninstall MCP servers or choose another model.',
  errProxySignIn: 'The network proxy requires a sign-in. Check the user name and password of the system proxy',
  errTimeout: 'Request timed out. Please retry.',
  errNetwork: 'Network issue. Please check your connection.',
  errProvider: 'Model service issue. Please retry later.',
  errFolderMissing: 'The project folder is missing. Connect its drive, or give the folder its name back.',
  errTool: 'Tool call failed.',
  errOutputLimit: `The answer reached the model's output limit. Send "continue" for the rest.`,
  errDeclined: 'The model declined to go on with this answer. Rephrase the prompt or choose another model.',
  errUnknown: 'An error occurred',
};
