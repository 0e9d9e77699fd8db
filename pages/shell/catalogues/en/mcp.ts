/*
 * Labels the management of MCP servers and of configurations that wait in a pending list.
 */
import type { Translated } from '../translated.ts';
import type { mcp as zh } from '../zh/mcp.ts';

/**
 * The ignore and replace texts warn of permanent loss: ignoring deletes the pending configuration,
 * replacing overwrites the existing one of the same name.
 */
export const mcp: Translated<typeof zh> = {
  enterName: 'Enter MCP name',
  installing: 'Installing MCP',
  addServer: 'Add MCP Server',
  settings: 'Settings',
  noInstalled: 'No MCP Server installed',
  from: 'From',
  detail: 'Detail',
  plaza: 'MCP Plaza',
  myMcp: 'My MCP',
  localFilePath: 'Local file path',
  configContent: 'Config content',
  ignoreTitle: 'Ignore “{{name}}”?',
  ignoreDescription: 'Its configuration is kept only in the pending list. Ignoring deletes it for good.',
  replaceTitle: 'Replace the existing “{{name}}”?',
  replaceDescription: 'The configuration has an MCP of that name. Saving replaces it with this pending one, for good.',
  replace: 'Replace',
  ignoreFailed: 'Failed to ignore',
};
