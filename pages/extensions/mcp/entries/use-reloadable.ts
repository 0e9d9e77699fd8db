import { useCallback, useEffect, useRef, useState } from 'react';
import { messageOf } from '../../../shell/base/error-message.ts';

interface Loaded<Data> {
  data: Data;
  loading: boolean;
  /** "" after a load that succeeded. */
  error: string;
}

/** Loads on mount and whenever `load` changes. A failure keeps the old data, and only the newest load counts. */
export function useReloadable<Data>(load: () => Promise<Data>, initial: Data) {
  const [state, setState] = useState<Loaded<Data>>({ data: initial, loading: true, error: '' });
  const generation = useRef(0);

  const reload = useCallback(async () => {
    const own = ++generation.current;
    setState((old) => ({ ...old, loading: true, error: '' }));
    const outcome = await load().then(
      (data) => ({ data }),
      (error) => ({ error: messageOf(error) || 'Load failed' }),
    );
    if (own === generation.current) setState((old) => ({ ...old, ...outcome, loading: false }));
  }, [load]);

  useEffect(() => void reload(), [reload]);
  return { ...state, reload };
}
