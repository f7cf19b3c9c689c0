import { useMemo } from 'react';

/** The very same record as long as none of its fields changes. It must always have the same fields. */
export function useSameRecord<T extends object>(record: T): T {
  // biome-ignore lint/correctness/useExhaustiveDependencies: the fields are all there is to a record
  return useMemo(() => record, Object.values(record));
}
