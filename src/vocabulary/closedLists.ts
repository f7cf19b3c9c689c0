/** The value when the list has it, otherwise the fallback: how codes from a newer peer are read. */
export function knownOf<T extends string, F = undefined>(
  list: readonly T[],
  value: unknown,
  fallback?: F,
): T | F {
  return (list as readonly unknown[]).includes(value) ? (value as T) : (fallback as F);
}
