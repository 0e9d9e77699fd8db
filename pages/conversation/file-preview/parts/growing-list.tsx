import { type ReactNode, type UIEvent, useState } from 'react';

const LOOK_AHEAD_PX = 1200;

/** Scrolls over a long list, and has more of it drawn whenever its end comes near. */
export function GrowingList({ step, children }: { step: number; children(count: number): ReactNode }) {
  const [count, setCount] = useState(step);
  const onScroll = ({ currentTarget: list }: UIEvent) => {
    if (list.scrollHeight - list.scrollTop - list.clientHeight < LOOK_AHEAD_PX) setCount(count + step);
  };
  return (
    <div onScroll={onScroll} className="min-h-0 flex-1 select-text overflow-auto">
      {children(count)}
    </div>
  );
}
