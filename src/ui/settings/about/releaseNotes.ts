// Splits the app's own release notes into versions.

export interface WhatsNewEntry {
  readonly version: string;
  readonly date: string;
  /** Markdown. */
  readonly body: string;
}

const IS_VERSION = /^\d+\.\d+/;

const linesOf = (markdown: string): readonly string[] => markdown.replaceAll('\r\n', '\n').split('\n');

/** Below 0 when `a` is the older version, above 0 when it is the newer one. */
export function cmpVersion(a: string, b: string): number {
  const [one, other] = [a, b].map((version) => version.split('.').map((part) => Number(part) || 0)) as [
    number[],
    number[],
  ];
  for (let at = 0; at < Math.max(one.length, other.length); at++) {
    const difference = (one[at] ?? 0) - (other[at] ?? 0);
    if (difference) return difference;
  }
  return 0;
}

/** Newest first. `hashes`: the level of the headings that name a version and its date. */
function collectEntries(lines: readonly string[], hashes: '##' | '###'): readonly WhatsNewEntry[] {
  const heading = new RegExp(`^${hashes}\\s*\\[([^\\]]+)\\]\\s*-\\s*(.+)$`);
  const found: { version: string; date: string; lines: string[] }[] = [];
  for (const line of lines) {
    const [, version, date] = heading.exec(line) ?? [];
    if (version && date) found.push({ version: version.trim(), date: date.trim(), lines: [] });
    else found.at(-1)?.lines.push(line);
  }
  return found
    .filter(({ version }) => IS_VERSION.test(version))
    .map(({ version, date, lines }) => ({ version, date, body: lines.join('\n').trim() }))
    .sort((a, b) => cmpVersion(b.version, a.version));
}

/** The versions of a text that holds nothing else. */
export const parseWhatsNew = (markdown: string): readonly WhatsNewEntry[] =>
  collectEntries(linesOf(markdown), '##');

/** The versions listed below one `##` heading of a longer text. */
export function parseWhatsNewSection(markdown: string, section: string): readonly WhatsNewEntry[] {
  const lines = linesOf(markdown);
  const start = lines.findIndex((line) => line.trim().toLowerCase() === `## ${section.toLowerCase()}`);
  if (start < 0) return [];
  const inner = lines.slice(start + 1);
  const end = inner.findIndex((line) => /^##(?!#)/.test(line));
  return collectEntries(end < 0 ? inner : inner.slice(0, end), '###');
}

/** The entries newer than `version`; all of them if it is undefined. */
export const entriesSince = (
  entries: readonly WhatsNewEntry[],
  version: string | undefined,
): readonly WhatsNewEntry[] =>
  version ? entries.filter((entry) => cmpVersion(entry.version, version) > 0) : entries;
