export interface AnalyticsConfig {
  hostUrl: string;
  websiteId: string;
  enabled: boolean;
  /** The site that every report names. */
  hostname: string;
  scriptUrl: string;
  /** The script's subresource integrity hash. */
  scriptIntegrity: string;
  debug: boolean;
}

/** The settings of the build. Without a service and a site id nothing is loaded or sent. */
export function analyticsConfig(): AnalyticsConfig {
  const hostUrl: string = (import.meta.env.VITE_ANALYTICS_HOST_URL ?? '').replace(/\/+$/, '');
  const websiteId: string = import.meta.env.VITE_ANALYTICS_WEBSITE_ID ?? '';
  return {
    hostUrl,
    websiteId,
    enabled: hostUrl !== '' && websiteId !== '',
    hostname: import.meta.env.VITE_ANALYTICS_HOSTNAME || 'velmor-desktop',
    scriptUrl: import.meta.env.VITE_ANALYTICS_SCRIPT_URL || `${hostUrl}/script.js`,
    scriptIntegrity: import.meta.env.VITE_ANALYTICS_SCRIPT_INTEGRITY ?? '',
    debug: import.meta.env.VITE_ANALYTICS_DEBUG === 'true',
  };
}
