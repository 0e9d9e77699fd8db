import { conversationViews } from './conversation-views.ts';
import { frameViews } from './frame-views.ts';
import { sidePanelViews } from './side-panel-views.ts';
import type { View } from './view.ts';
import { windowViews } from './window-views.ts';

/** All that is pictured and checked. To add a view, add an entry to one of these lists. */
export const views: View[] = [...frameViews, ...conversationViews, ...sidePanelViews, ...windowViews];
