/** Returns the value if it is in the list, otherwise the fallback: a newer server or app may send unknown codes. */
export function knownOf<T extends string, F = undefined>(
  list: readonly T[],
  value: unknown,
  fallback?: F,
): T | F {
  return (list as readonly unknown[]).includes(value) ? (value as T) : (fallback as F);
}
