import type { EmployeeListing } from '@velmor/shared/actions/digital-employee';
import { useEffect, useRef, useState } from 'react';
import { messageOf } from '../../shell/base/error-message.ts';
import { useStableCallback } from '../../shell/base/stable-callback.ts';
import { digitalEmployeeClient } from '../model/digital-employee-client.ts';
import { type EmployeeDraft, readEmployeeListing, withSavedEmployee } from '../model/employee-rules.ts';
import { dataOf } from '../model/reply-data.ts';

const NOTHING_YET: EmployeeListing = readEmployeeListing({ items: [], roles: [] });

/**
 * The employees and the choices for their capabilities. Loaded again when `shown` changes and when the window gets the
 * focus.
 */
export function useEmployees(workspaceIds: readonly string[], shown: boolean) {
  const [listing, setListing] = useState(NOTHING_YET);
  const [error, setError] = useState('');
  const latestLoad = useRef(0);

  const load = useStableCallback(async () => {
    const own = ++latestLoad.current;
    try {
      const loaded = readEmployeeListing(dataOf(await digitalEmployeeClient.listEmployees([...workspaceIds])));
      if (own !== latestLoad.current) return;
      setListing(loaded);
      setError('');
    } catch (failure) {
      if (own === latestLoad.current) setError(messageOf(failure));
    }
  });

  const workspaces = workspaceIds.join('\n');
  // biome-ignore lint/correctness/useExhaustiveDependencies: these two are why it loads again.
  useEffect(() => void load(), [load, workspaces, shown]);
  useEffect(() => {
    const reload = () => void load();
    window.addEventListener('focus', reload);
    return () => {
      window.removeEventListener('focus', reload);
      latestLoad.current += 1;
    };
  }, [load]);

  /** Throws an error with the host's message when it refuses. */
  async function save(input: EmployeeDraft) {
    const { item } = dataOf(await digitalEmployeeClient.saveEmployee(input));
    // Ignore a running request, whose answer may lack the saved employee.
    latestLoad.current += 1;
    setListing((before) => ({ ...before, items: withSavedEmployee(before.items, item) }));
    setError('');
    return item;
  }

  return { ...listing, loaded: listing !== NOTHING_YET, error, retry: load, save };
}
