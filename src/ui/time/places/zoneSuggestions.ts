const MOST = 5;

/** The zones that a person may mean by what is typed; none once it names one. */
export function zoneSuggestions(typed: string, known: readonly string[]): string[] {
  const name = typed.trim();
  if (!name || known.includes(name)) return [];
  const query = name.replaceAll(/\s/g, '_').toLowerCase();
  return known.filter((zone) => zone.toLowerCase().includes(query)).slice(0, MOST);
}
