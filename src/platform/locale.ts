export interface ZoneClock {
  year: number;
  /** 1 to 12. */
  month: number;
  day: number;
  /** 0 to 23. */
  hour: number;
  minute: number;
  second: number;
}

export interface ZoneConverter {
  /** The time-zone database's own name for the zone. */
  canonicalName: string;
  /** The zone's wall clock at an instant. */
  split(ts: number): ZoneClock;
}

/** Makes the converter of a zone, which is costly: keep it. Throws for an unknown name. */
export function zoneParts(name: string): ZoneConverter {
  const format = new Intl.DateTimeFormat('en-US', {
    timeZone: name,
    calendar: 'gregory',
    numberingSystem: 'latn',
    // `hour12: false` prints midnight as 24 in some engines.
    hourCycle: 'h23',
    era: 'short',
    year: 'numeric',
    month: '2-digit',
    day: '2-digit',
    hour: '2-digit',
    minute: '2-digit',
    second: '2-digit',
  });
  return {
    canonicalName: format.resolvedOptions().timeZone,
    split(ts) {
      const clock: ZoneClock = { year: 0, month: 0, day: 0, hour: 0, minute: 0, second: 0 };
      let beforeChrist = false;
      for (const { type, value } of format.formatToParts(ts)) {
        if (type in clock) clock[type as keyof ZoneClock] = Number(value);
        else if (type === 'era') beforeChrist = value.startsWith('B');
      }
      if (beforeChrist) clock.year = 1 - clock.year;
      return clock;
    },
  };
}

export const deviceZone = (): string => new Intl.DateTimeFormat().resolvedOptions().timeZone;

/** All zone names the engine lists; empty when it has no list. */
export const supportedZones = (): readonly string[] =>
  typeof Intl.supportedValuesOf === 'function' ? Intl.supportedValuesOf('timeZone') : [];

export interface DateFields {
  weekday?: 'short' | 'long';
  day?: 'numeric' | '2-digit';
  month?: 'short' | 'long' | 'numeric' | '2-digit';
  year?: 'numeric' | '2-digit';
}

// Lists format a date a row, and making a formatter costs a hundred times its use. The fields are a
// closed set, so the cache stays small.
const formatters = new Map<string, Intl.DateTimeFormat>();

const FROM_THE_RIGHT = /[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufefc]/;

/** Marks Hebrew or Arabic text, so that it doesn't turn the English line, or the times behind it, around. */
export const withinLine = (text: string): string =>
  FROM_THE_RIGHT.test(text) ? `\u200e\u2068${text}\u2069` : text;

/** A date text of the device's locale with exactly these fields, in local time or in UTC. */
export function formatDate(ts: number, fields: DateFields, options: { utc?: boolean } = {}): string {
  const key = `${fields.weekday}|${fields.day}|${fields.month}|${fields.year}`;
  let formatter = formatters.get(key);
  if (!formatter) {
    // The months and years that people pick from are those of this calendar, whichever the device counts by.
    formatter = new Intl.DateTimeFormat(undefined, { ...fields, calendar: 'gregory', timeZone: 'UTC' });
    formatters.set(key, formatter);
  }
  // Local time is shifted into UTC: a formatter would keep the zone the device was in when it was made.
  return withinLine(formatter.format(options.utc ? ts : ts - new Date(ts).getTimezoneOffset() * 60_000));
}

/** The locale's plain date text, numeric in most locales. */
export const numericDate = (ts: number): string => formatDate(ts, {});

// Made when first used: its tables take a phone a tenth of a second.
let collator: Intl.Collator | null = null;

/** Orders texts as the device's locale does. */
export function compareText(a: string, b: string): number {
  collator ??= new Intl.Collator();
  return collator.compare(a, b);
}

/**
 * The browser's first order of texts and its first date take a phone nearly a tenth of a second each. To be made
 * ahead of their use, where there is time to spare.
 */
export const madeAhead: readonly (() => void)[] = [() => compareText('', ''), () => numericDate(0)];
