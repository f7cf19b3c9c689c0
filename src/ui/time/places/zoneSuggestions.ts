import { fold } from '../../../vocabulary/text';

const MOST = 5;

/** Time zones that match the typed text; none once it is the full name of one. */
export function zoneSuggestions(typed: string, known: readonly string[]): string[] {
  const name = typed.trim();
  if (!name || known.includes(name)) return [];
  const query = fold(name).replaceAll(/\s/g, '_');
  return known.filter((zone) => zone.toLowerCase().includes(query)).slice(0, MOST);
}
