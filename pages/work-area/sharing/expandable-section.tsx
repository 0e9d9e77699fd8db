import { ChevronDown, ChevronRight } from 'lucide-react';
import { type ReactNode, useState } from 'react';

/** A collapsible section, closed at first. Its content is mounted only while it is open. */
export function ExpandableSection({ title, children }: { title: string; children: ReactNode }) {
  const [expanded, setExpanded] = useState(false);
  const Chevron = expanded ? ChevronDown : ChevronRight;
  return (
    <section>
      <button
        type="button"
        aria-expanded={expanded}
        className="flex h-8 w-full items-center gap-1 rounded-6 text-left text-ink-2 text-row -outline-offset-2 hover:text-ink-1"
        onClick={() => setExpanded(!expanded)}
      >
        <Chevron size={12} />
        {title}
      </button>
      {expanded && children}
    </section>
  );
}
