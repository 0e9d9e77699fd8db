/** How a route's page is shown in its window: alone and without a sign-in, alone, or beside the sidebar. */
export type Arrangement = 'bare' | 'full-screen' | 'framed';

export function arrangementOf(path: string): Arrangement {
  if (path === '/update' || path === '/file-preview') return 'bare';
  return path.startsWith('/open') || path.startsWith('/work') ? 'full-screen' : 'framed';
}
