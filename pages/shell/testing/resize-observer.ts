import { vi } from 'vitest';

/** Many of the kit's controls watch their size, which jsdom cannot. */
export function stubResizeObserver(): void {
  vi.stubGlobal(
    'ResizeObserver',
    class {
      observe() {}
      unobserve() {}
      disconnect() {}
    },
  );
}
