import { useSyncExternalStore } from 'react';

/** True while the page is drawn dark. The page document sets the class "dark" after the system's preference. */
export function useDarkMode(): boolean {
  return useSyncExternalStore(followRootClass, () => document.documentElement.classList.contains('dark'));
}

function followRootClass(onChange: () => void): () => void {
  const observer = new MutationObserver(onChange);
  observer.observe(document.documentElement, { attributeFilter: ['class'] });
  return () => observer.disconnect();
}
