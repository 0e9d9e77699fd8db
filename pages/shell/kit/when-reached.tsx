import { useEffect, useEffectEvent, useRef } from 'react';

/**
 * An invisible element over the last rows of a list that is drawn in steps. It reports when one of them becomes visible.
 * Give it a new key with each step, because it reports only once.
 */
export function WhenReached({ onReached }: { onReached(): void }) {
  const marker = useRef<HTMLDivElement>(null);
  const report = useEffectEvent(onReached);
  useEffect(() => {
    const observer = new IntersectionObserver((seen) => seen.some(({ isIntersecting }) => isIntersecting) && report());
    if (marker.current) observer.observe(marker.current);
    return () => observer.disconnect();
  }, []);
  return <div ref={marker} className="pointer-events-none -mt-80 h-80" />;
}
