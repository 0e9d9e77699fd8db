import type { CSSProperties } from 'react';

const STEPS = 24;
/** The transition ends when the remaining distance is smaller than this share of the whole. */
const REST = 0.002;

/** The movements of the task pages. */
export const motionPresets = {
  gentle: springTransition(300, 30),
};

/** For an element with `motionPresets.gentle` that appears. With reduced motion it only fades in. */
export const RISES_IN = 'transition-[opacity,translate] starting:opacity-0 motion-safe:starting:translate-y-3';

/** The movement of an underdamped spring with a mass of 1, as a CSS transition. */
function springTransition(stiffness: number, damping: number): CSSProperties {
  const decay = damping / 2;
  const frequency = Math.sqrt(stiffness - decay ** 2);
  const duration = -Math.log(REST) / decay;
  const positionAt = (time: number) =>
    1 - Math.exp(-decay * time) * (Math.cos(frequency * time) + (decay / frequency) * Math.sin(frequency * time));
  const positions = Array.from({ length: STEPS }, (_, step) => positionAt((step / STEPS) * duration).toFixed(3));
  return {
    transitionDuration: `${duration.toFixed(2)}s`,
    transitionTimingFunction: `linear(${positions.join(', ')}, 1)`,
  };
}
