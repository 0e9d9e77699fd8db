import type { MouseEvent, ReactNode } from 'react';
import { accountClient } from '../base/account-client.ts';
import { cn } from '../base/class-names.ts';

interface ExternalLinkProps {
  /** An address, or the path of a page of the maker's own site. */
  to: string;
  className?: string;
  onClick?: () => void;
  children: ReactNode;
}

/** Opens in the system's browser: an app window never leaves its own page. */
export function ExternalLink({ to, className, onClick, children }: ExternalLinkProps) {
  const open = (event: MouseEvent) => {
    event.preventDefault();
    void accountClient.openBrowser({ url: to });
    onClick?.();
  };
  return (
    <a
      href={to}
      className={cn('rounded-4 text-accent-ink hover:underline', className)}
      onClick={open}
      onAuxClick={open}
    >
      {children}
    </a>
  );
}
