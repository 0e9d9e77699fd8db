/*
 * Names the sections of the settings navigation; about has the same wording as the title in
 * settings-page.ts, so change both together.
 */
import type { Translated } from '../../translated.ts';
import type { settingsNav as zh } from '../../zh/halden/settings-nav.ts';

export const settingsNav: Translated<typeof zh> = {
  mcp: 'MCP Tools',
  skills: 'Skills',
  agents: 'Agents',
  config: 'Config',
  digitalEmployee: 'Digital Employee',
  packaging: 'Build & Release',
  about: 'About / Diagnostics',
};
