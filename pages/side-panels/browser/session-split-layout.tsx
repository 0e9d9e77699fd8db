import type { ReactNode, Ref } from 'react';

interface SessionSplitLayoutProps {
  outerRef: Ref<HTMLDivElement>;
  content: ReactNode;
  browserHost: ReactNode;
}

/** Gives the browser host one place in the tree, whatever the content is: moving it there would end its pages. */
export function SessionSplitLayout({ outerRef, content, browserHost }: SessionSplitLayoutProps) {
  return (
    <div ref={outerRef} className="relative flex h-full min-w-0 flex-1 overflow-clip">
      {content}
      {browserHost}
    </div>
  );
}
