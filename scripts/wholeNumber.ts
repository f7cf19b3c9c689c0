/** Reads a setting of a script that is started by hand; anything but a whole number ends the script. */
export function wholeNumber(name: string, given: string | undefined, otherwise: number): number {
  if (!given) return otherwise;
  if (/^\d+$/.test(given)) return Number(given);
  console.error(`${name} must be a whole number, and is "${given}".`);
  process.exit(2);
}
