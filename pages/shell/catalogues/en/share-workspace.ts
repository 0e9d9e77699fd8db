/*
 * Labels the sharing dialog, with its access control and choice of method.
 */
import type { Translated } from '../translated.ts';
import type { shareWorkspace as zh } from '../zh/share-workspace.ts';

/**
 * publicTemplate and teamTemplate differ in audience: the first shares the configuration publicly,
 * the second only with team members.
 */
export const shareWorkspace: Translated<typeof zh> = {
  access: 'Access control',
  accessDesc: 'Set who can access your workspace',
  back: 'Back',
  chooseMethod: 'Choose sharing method',
  close: 'Close',
  publicTemplate: 'Public template',
  publicTemplateDesc: 'Share config as public template',
  teamTemplate: 'Team template',
  teamTemplateDesc: 'Share with team members via internal template',
  template: 'Template',
  templateDesc: 'Create reusable workspace templates',
  title: 'Share Workspace',
  workspace: 'Workspace',
};
