/** A setting of a program that is started by hand; one that is no number ends it at once. */
export function wholeNumber(name: string, given: string | undefined, otherwise: number): number {
  if (!given) return otherwise;
  if (/^\d+$/.test(given)) return Number(given);
  console.error(`${name} must be a whole number, and is "${given}".`);
  process.exit(2);
}
