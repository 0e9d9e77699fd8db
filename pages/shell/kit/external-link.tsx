import type { MouseEvent, ReactNode } from 'react';
import { cn } from '../base/class-names.ts';
import { isOpenableLink } from '../base/foreign-links.ts';
import { accountClient } from '../host/account-client.ts';

interface ExternalLinkProps {
  /** An address, or the path of a page of the maker's own site. */
  to: string;
  className?: string;
  onClick?: () => void;
  children: ReactNode;
}

const MIDDLE_BUTTON = 1;

/** For links that a model or a web page wrote: only web and mail addresses go to the system. */
export function openForeignLink(url: string): void {
  if (isOpenableLink(url)) void accountClient.openBrowser({ url });
}

/** Opens in the system's browser: an app window never leaves its own page. What may not be opened is plain text. */
export function ExternalLink({ to, className, onClick, children }: ExternalLinkProps) {
  if (!isOpenableLink(to)) return <span className={className}>{children}</span>;

  const open = (event: MouseEvent) => {
    event.preventDefault();
    // The first click of a double click has opened it.
    if (event.detail > 1) return;
    openForeignLink(to);
    onClick?.();
  };
  return (
    <a
      href={to}
      draggable={false}
      className={cn('rounded-4 text-accent-ink hover:underline', className)}
      onClick={open}
      onAuxClick={(event) => event.button === MIDDLE_BUTTON && open(event)}
    >
      {children}
    </a>
  );
}
