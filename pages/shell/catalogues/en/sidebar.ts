/*
 * English sidebar texts. The text is no guide to its key: "Projects" belongs to `projectGroup`,
 * while `projects` reads "Task Space" and `conversation` reads "Task".
 */
import type { Translated } from '../translated.ts';
import type { sidebar as zh } from '../zh/sidebar.ts';

export const sidebar: Translated<typeof zh> = {
  skills: 'Skills',
  automations: 'Schedules',
  projects: 'Task Space',
  projectGroup: 'Projects',
  conversation: 'Task',
  selectWorkspace: 'Select Task Space',
  explore: 'Explore',
  openScience: 'Open Science',
  openScienceSubtitle: 'AI Research Task',
  design: 'Design',
  running: 'Running',
  unread: 'Unread',
  failed: 'Failed, unread',
};
