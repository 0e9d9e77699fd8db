import type { ReactNode } from 'react';
import { Disclosure } from '../form/disclosure.tsx';

interface BoardPanelProps {
  title: string;
  /** Shown after the title, also while the section is closed. */
  note: string;
  description: string;
  children: ReactNode;
}

/** One of the collapsed sections above the board's list. */
export function BoardPanel({ title, note, description, children }: BoardPanelProps) {
  const heading = (
    <>
      {title}
      <span className="ml-2 text-ink-3">{note}</span>
    </>
  );
  return (
    <Disclosure
      title={heading}
      className="text-row"
      titleClassName="min-h-11 px-4 py-2 -outline-offset-2 hover:bg-hover"
    >
      <div className="grid grid-cols-1 gap-3 pr-4 pb-4 pl-9.5">
        <p className="text-ink-3">{description}</p>
        {children}
      </div>
    </Disclosure>
  );
}
