/*
 * Gives the title and description of the MCP tools entry in English.
 */
import type { Translated } from '../../translated.ts';
import type { extensions as zh } from '../../zh/halden/extensions.ts';

export const extensions: Translated<typeof zh> = {
  mcpTools: 'MCP Tools',
  mcpToolsDesc: 'Connect to browser, terminal, and custom tools via MCP protocol',
};
