import type { ReactNode } from 'react';
import { ExternalLink } from '../../shell/kit/external-link.tsx';

const WEB_ADDRESS = /^https?:\/\//i;

/** Leads to a merge request. Its address comes from a hosting service or a project's tool: only web pages open. */
export function RequestLink({ url, children }: { url: string; children: ReactNode }) {
  return WEB_ADDRESS.test(url) ? <ExternalLink to={url}>{children}</ExternalLink> : <span>{url}</span>;
}
