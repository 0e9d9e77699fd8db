import { type ComponentType, useEffect, useState } from 'react';

type LazyView<Props> = ComponentType<Props> & {
  /** Loads the code before the view is shown, which then draws at once. */
  preload(): void;
};

/**
 * A view whose code is loaded when it is first shown; until then it draws nothing. React's own `lazy` would hold the
 * view back for 300 ms, several times as long as the loading takes.
 */
export function lazyView<Props extends object>(load: () => Promise<ComponentType<Props>>): LazyView<Props> {
  let loaded: ComponentType<Props> | undefined;
  const loadView = async () => {
    loaded = await load();
    return loaded;
  };
  // biome-ignore lint/correctness/noComponentHookFactories: callers make each view once, at the top of a module.
  function LazyView(props: Props) {
    const [{ View, error }, setState] = useState<{ View?: ComponentType<Props>; error?: unknown }>({ View: loaded });
    useEffect(() => {
      if (View) return;
      loadView().then(
        (view) => setState({ View: view }),
        (failure) => setState({ error: failure }),
      );
    }, [View]);
    // The route's error boundary logs it and offers a reload.
    if (error) throw error;
    return View ? <View {...props} /> : null;
  }
  // A failure shows when the view is opened and loads again.
  return Object.assign(LazyView, { preload: () => void loadView().catch(() => {}) });
}
