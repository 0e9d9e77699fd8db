import type { ReactNode } from 'react';
import { ExternalLink } from '../../shell/kit/external-link.tsx';

const WEB_ADDRESS = /^https?:\/\//i;

/**
 * A link to a merge request. Only web pages are opened, because the address comes from a hosting service or a project's
 * tool.
 */
export function RequestLink({ url, children }: { url: string; children: ReactNode }) {
  return WEB_ADDRESS.test(url) ? <ExternalLink to={url}>{children}</ExternalLink> : <span>{url}</span>;
}
