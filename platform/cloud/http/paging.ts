import { z } from 'zod';

/** A whole number above 0, also as the text of a query. */
export const Count = z.coerce.number().int().positive();

export interface Page<T> {
  items: T[];
  total: number;
  hasMore: boolean;
}

/** Pages count from 1. */
export function pageOf<T>(all: T[], page: number, pageSize: number): Page<T> {
  const end = page * pageSize;
  return { items: all.slice(end - pageSize, end), total: all.length, hasMore: end < all.length };
}
