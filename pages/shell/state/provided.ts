import { type Context, useContext } from 'react';

/** What the nearest provider holds. A view that stands outside of every one fails with `complaint`. */
export function useProvided<Value>(context: Context<Value | null>, complaint: string): Value {
  const value = useContext(context);
  if (value === null) throw new Error(complaint);
  return value;
}
