import { automationViews } from './automation-views.ts';
import { chatViews } from './chat-views.ts';
import { conversationViews } from './conversation-views.ts';
import { employeeViews } from './employee-views.ts';
import { extensionViews } from './extension-views.ts';
import { frameViews } from './frame-views.ts';
import { readmeView } from './readme-view.ts';
import { settingsViews } from './settings-views.ts';
import { sharingViews } from './sharing-views.ts';
import { sidePanelViews } from './side-panel-views.ts';
import { taskViews } from './task-views.ts';
import type { View } from './view.ts';
import { windowViews } from './window-views.ts';

/** All that is pictured and checked. To add a view, add an entry to one of these lists. */
export const views: View[] = [
  ...frameViews,
  ...conversationViews,
  ...sidePanelViews,
  ...windowViews,
  ...settingsViews,
  ...extensionViews,
  ...automationViews,
  ...employeeViews,
  ...sharingViews,
  ...chatViews,
  ...taskViews,
  readmeView,
];
