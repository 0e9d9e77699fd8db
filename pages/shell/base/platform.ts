const platform = navigator.platform.toLowerCase();

/** Its windows have no frame, so the page draws their buttons. */
export const isWindowsPlatform = platform.includes('win');

/** Its windows have their buttons over the page's top left corner. */
export const isMacPlatform = platform.includes('mac');
