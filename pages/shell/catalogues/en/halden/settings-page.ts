/*
 * Labels the diagnostics page with its service status and the routing of images to a sub-Agent.
 */
import type { Translated } from '../../translated.ts';
import type { settingsPage as zh } from '../../zh/halden/settings-page.ts';

/**
 * imageRoutingDesc and imageRoutingDisabledDesc describe opposite states of one switch, so a
 * change in routing behaviour touches both.
 */
export const settingsPage: Translated<typeof zh> = {
  title: 'About / Diagnostics',
  description: 'Service status and capabilities',
  refresh: 'Refresh',
  imageRouting: 'Image Smart Routing',
  imageRoutingDesc:
    'When the current model does not support images, the main Agent automatically processes via the imageAgent sub-Agent',
  imageRoutingDisabledDesc: 'When disabled, unsupported models receiving images will inject error text',
  visionModel: 'Vision Model',
  loadFailed: 'Load failed',
  serviceStatus: 'Service Status',
};
