import { type ComponentType, useEffect, useState } from 'react';

/**
 * A view whose code is loaded when it is first shown; until then it draws nothing. React's own `lazy` would hold the
 * view back for 300 ms, several times as long as the loading takes.
 */
export function lazyView<Props extends object>(load: () => Promise<ComponentType<Props>>): ComponentType<Props> {
  let loaded: ComponentType<Props> | undefined;
  // biome-ignore lint/correctness/noComponentHookFactories: callers make each view once, at the top of a module.
  return function LazyView(props: Props) {
    const [{ View, error }, setState] = useState<{ View?: ComponentType<Props>; error?: unknown }>({ View: loaded });
    useEffect(() => {
      if (View) return;
      load().then(
        (view) => {
          loaded = view;
          setState({ View: view });
        },
        (failure) => setState({ error: failure }),
      );
    }, [View]);
    // The route's error boundary logs it and offers a reload.
    if (error) throw error;
    return View ? <View {...props} /> : null;
  };
}
