/*
 * Labels three extension sections in English; the key agents reads "Experts" here.
 */
import type { Translated } from '../../translated.ts';
import type { extensionsNav as zh } from '../../zh/halden/extensions-nav.ts';

export const extensionsNav: Translated<typeof zh> = {
  skills: 'Skills',
  mcp: 'MCP',
  agents: 'Experts',
};
