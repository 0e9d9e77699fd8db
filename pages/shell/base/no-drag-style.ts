import type { CSSProperties } from 'react';

/**
 * Takes an element out of the window's drag region, where a style is wanted instead of the class "no-drag".
 * @public
 */
export const noDragStyle: CSSProperties & { WebkitAppRegion: string } = { WebkitAppRegion: 'no-drag' };
